import {
  type Block,
  type BlockTree,
  normalizePart,
  type ObjectPart,
  parseTreeKey,
  treeKey,
} from "../blocks/block.ts"
import { applyTreePatches, type TreePatch } from "../blocks/treeDraft.ts"
import { isInScope, isVisible, nearestVisibleAncestor } from "../blocks/treeReading.ts"
import { contentPlainText } from "../content/contentText.ts"
import type { OpResult } from "../ops/applyTreeOp.ts"
import type { TreeOp } from "../ops/treeOp.ts"
import { captureCaret, showRestored } from "./outlineHooks.ts"
import {
  basePaneKey,
  type CaretSnapshot,
  editingState,
  type HistoryEntry,
  type OutlineState,
  type PartChange,
  partPaneKey,
  type ResolvedPane,
  resolvePane,
  selectionState,
} from "./outlineState.ts"

const historyLimit = 200
/** Typing that goes on within this time stays one step. */
const mergeWindow = 1000

type Stacks = Pick<OutlineState, "undoStack" | "redoStack">

/** Edits with the same key may become one step: writing in one block or one table cell. */
const mergeKeyOf = (op: TreeOp, objectId: string): string | null => {
  if (op.type === "setContent") return `setContent:${objectId}:${op.id}`
  if (op.type === "setTableCell") return `cell:${objectId}:${op.id}:${op.row}:${op.column}`
  return null
}

/** The stacks after an edit, which goes into the newest step or becomes one of its own. */
export const recordEdit = (
  state: OutlineState,
  op: TreeOp,
  { objectId, part, tree }: Pick<ResolvedPane, "objectId" | "part" | "tree">,
  result: OpResult,
  now: number,
): Stacks => {
  if (op.type === "commitTask" || op.type === "describeLink") {
    return joinAnswer(state, op.id, treeKey(objectId, part), result)
  }
  const mergeKey = mergeKeyOf(op, objectId)
  const newest = state.undoStack.at(-1)
  if (mergeKey && newest?.mergeKey === mergeKey && now - newest.time < mergeWindow) {
    const entry: HistoryEntry = {
      ...newest,
      patches: joinPatches(newest.patches, result.patches),
      inversePatches: joinPatches(result.inversePatches, newest.inversePatches),
      time: now,
    }
    return { undoStack: [...state.undoStack.slice(0, -1), entry], ...noRedo }
  }
  const change = changeOfPart(part, result)
  const before = caretBefore(state, op, tree, result.tree)
  return pushEntry(state, { objectId, ...change, before, after: null, mergeKey, time: now })
}

/**
 * A draft becomes a task when the caret has left it, and a video has its title when the site has answered.
 * Nobody does that, so it is no step of its own: it is undone with the one that left the block, or changed
 * it last.
 */
const joinAnswer = (
  { undoStack, redoStack }: Stacks,
  id: string,
  tree: string,
  result: OpResult,
): Stacks => {
  const at = undoStack.findLastIndex(
    ({ objectId, part, before, patches }) =>
      treeKey(objectId, normalizePart(part)) === tree &&
      (before?.editing?.id === id ||
        patches.some(patch => patch.type !== "children" && patch.id === id)),
  )
  const entry = undoStack[at]
  if (!entry) return { undoStack, redoStack }
  const joined: HistoryEntry = {
    ...entry,
    patches: joinPatches(entry.patches, result.patches),
    inversePatches: joinPatches(result.inversePatches, entry.inversePatches),
    mergeKey: null,
  }
  return { undoStack: undoStack.with(at, joined), redoStack }
}

/** The stacks after one action that changed several parts of an object. */
export const recordParts = (
  state: OutlineState,
  objectId: string,
  [first, ...also]: readonly PartChange[],
  now: number,
): Stacks =>
  pushEntry(state, {
    objectId,
    ...first!,
    ...(also.length && { also }),
    before: captureCaret(state),
    after: null,
    mergeKey: null,
    time: now,
  })

export const changeOfPart = (part: ObjectPart, change: Omit<PartChange, "part">): PartChange => {
  const { patches, inversePatches } = change
  return part === "notes" ? { patches, inversePatches } : { part, patches, inversePatches }
}

/** A new step empties the redo stack, and beyond the limit the oldest one falls out. */
export const pushEntry = (state: Stacks, entry: HistoryEntry): Stacks => ({
  undoStack: [...state.undoStack, entry].slice(-historyLimit),
  ...noRedo,
})

const noRedo = { redoStack: [], lostRedos: new Map() } satisfies Partial<OutlineState>

/** Undoing a change of text puts the caret where that change began. */
const caretBefore = (
  state: OutlineState,
  op: TreeOp,
  before: BlockTree,
  after: BlockTree,
): CaretSnapshot | null => {
  const snapshot = captureCaret(state)
  if (op.type !== "setContent" || !snapshot?.editing) return snapshot
  const textIn = (tree: BlockTree) => contentPlainText(tree.blocks.get(op.id)?.content ?? [])
  const [old, changed] = [textIn(before), textIn(after)]
  // New marks begin where the selection does, which the text can't tell.
  if (old === changed && snapshot.editing.id === op.id) return snapshot
  const caret = commonStart(old, changed)
  return { editing: { pane: snapshot.editing.pane, id: op.id, caret } }
}

const commonStart = (a: string, b: string): number => {
  let length = 0
  while (length < a.length && a[length] === b[length]) length++
  // Two emoji may differ in their second half only, and no caret goes between the halves.
  return /[\uD800-\uDBFF]/.test(a[length - 1] ?? "") ? length - 1 : length
}

/**
 * One list with the effect of both. Changes of the same members fold into one, so that an hour of
 * typing in a block weighs no more than a word.
 */
const joinPatches = (
  first: readonly TreePatch[],
  then: readonly TreePatch[],
): readonly TreePatch[] => {
  const byBlock = new Map<string, TreePatch>()
  for (const patch of [...first, ...then]) {
    if (patch.type !== "members") return [...first, ...then]
    const known = byBlock.get(patch.id)
    const members = known?.type === "members" && { ...known.members, ...patch.members }
    byBlock.set(patch.id, members ? { ...patch, members } : patch)
  }
  return [...byBlock.values()]
}

/** The very same stacks when no entry has to go. */
export const withoutEntries = (state: Stacks, goes: (entry: HistoryEntry) => boolean): Stacks => {
  const rest = (stack: readonly HistoryEntry[]) =>
    stack.some(goes) ? stack.filter(entry => !goes(entry)) : stack
  return { undoStack: rest(state.undoStack), redoStack: rest(state.redoStack) }
}

/** The stacks with `change` made to every block that a step brings back. */
export const changeInSteps = (
  { undoStack, redoStack, trees }: Stacks & Pick<OutlineState, "trees">,
  change: (block: Block) => Block,
): Stacks => {
  const inPatch = (tree: BlockTree | undefined, patch: TreePatch): TreePatch => {
    if (patch.type === "block")
      return patch.block ? { ...patch, block: change(patch.block) } : patch
    if (patch.type === "children" || !patch.members.content) return patch
    const { members } = patch
    const { content, props } = change({ ...tree?.blocks.get(patch.id), ...members } as Block)
    return { ...patch, members: { ...members, content, ...(members.props && { props }) } }
  }
  const inEntry = (entry: HistoryEntry): HistoryEntry => {
    const inPart = <Part extends PartChange>(part: Part): Part => {
      const tree = trees.get(treeKey(entry.objectId, partOf(part)))
      const inAll = (patches: readonly TreePatch[]) => patches.map(patch => inPatch(tree, patch))
      return {
        ...part,
        patches: inAll(part.patches),
        inversePatches: inAll(part.inversePatches),
      }
    }
    return { ...inPart(entry), ...(entry.also && { also: entry.also.map(inPart) }) }
  }
  return { undoStack: undoStack.map(inEntry), redoStack: redoStack.map(inEntry) }
}

const changesOf = (entry: HistoryEntry): readonly PartChange[] => [entry, ...(entry.also ?? [])]

/** The blocks that the step makes appear or go. */
const comingOrGoing = (entry: HistoryEntry): string[] =>
  changesOf(entry).flatMap(({ patches }) =>
    patches.flatMap(patch => (patch.type === "block" ? patch.id : [])),
  )

/** For each block that went from object to object in these steps: the objects. */
const movesIn = (stack: readonly HistoryEntry[]): ReadonlySet<string>[] => {
  const objectsOfBlock = new Map<string, Set<string>>()
  for (const entry of stack) {
    for (const id of comingOrGoing(entry)) {
      const objects = objectsOfBlock.get(id) ?? new Set()
      objectsOfBlock.set(id, objects.add(entry.objectId))
    }
  }
  return [...objectsOfBlock.values()].filter(objects => objects.size > 1)
}

/**
 * The objects, and all between which blocks went to or from them. Of the two steps that moved a block,
 * one without the other would double it or take it away for good, unless only one of them is undone:
 * then each can still bring it back.
 */
export const withMovePartners = (
  { undoStack, redoStack }: Stacks,
  objectIds: Iterable<string>,
): ReadonlySet<string> => {
  const moves = [...movesIn(undoStack), ...movesIn(redoStack)]
  const found = new Set(objectIds)
  // A set that grows while it is gone through is gone through to its new end.
  for (const id of found) {
    for (const objects of moves) if (objects.has(id)) for (const other of objects) found.add(other)
  }
  return found
}

export type HistoryDirection = "undo" | "redo"

/** The next entry to undo or redo, with the stacks freed of newer ones whose outline is gone. */
export const nextEntry = (
  state: Pick<OutlineState, "undoStack" | "redoStack" | "trees">,
  direction: HistoryDirection,
): { entry: HistoryEntry | null; stacks: Partial<Stacks> } => {
  const name = direction === "undo" ? "undoStack" : "redoStack"
  const at = state[name].findLastIndex(
    entry => entry.transaction || state.trees.has(treeKey(entry.objectId, partOf(entry))),
  )
  const isNewest = at === state[name].length - 1
  return {
    entry: state[name][at] ?? null,
    stacks: isNewest ? {} : { [name]: state[name].slice(0, at + 1) },
  }
}

/**
 * Whoever undoes means the last step in the note in front of them. When that was lost, no older one of a
 * note out of sight is undone in its place; nor is a later one redone. Answers the note that is in the way.
 */
export const lostBefore = (
  { panes, lostUndos, lostRedos }: Pick<OutlineState, "panes" | "lostUndos" | "lostRedos">,
  entry: HistoryEntry | null,
  direction: HistoryDirection,
): string | undefined => {
  const shown = Array.from(panes.values(), ({ objectId }) => objectId)
  if (entry && (entry.transaction || shown.includes(entry.objectId))) return undefined
  const lost = direction === "undo" ? lostUndos : lostRedos
  return shown.find(id => {
    const time = lost.get(id)
    if (time === undefined || !entry) return time !== undefined
    return direction === "undo" ? time > entry.time : time < entry.time
  })
}

/**
 * The fields after an entry, the newest of its stack, was undone or redone. Throws when its patches
 * no longer fit the outlines.
 */
export const applyEntry = (
  state: OutlineState,
  entry: HistoryEntry,
  direction: HistoryDirection,
): Partial<OutlineState> => {
  const undoing = direction === "undo"
  const trees = new Map<string, BlockTree>(state.trees)
  for (const change of changesOf(entry)) {
    const key = treeKey(entry.objectId, partOf(change))
    const tree = trees.get(key)
    if (tree) trees.set(key, applyTreePatches(tree, change[undoing ? "inversePatches" : "patches"]))
  }
  refuseDoubles(entry, trees)
  const stacks: Stacks = undoing
    ? {
        undoStack: state.undoStack.slice(0, -1),
        redoStack: [...state.redoStack, { ...entry, after: captureCaret(state) }],
      }
    : {
        // Without its key no later typing can slip into a step that was redone.
        undoStack: [...state.undoStack, { ...entry, mergeKey: null }],
        redoStack: state.redoStack.slice(0, -1),
      }
  const caret = undoing ? entry.before : entry.after
  return {
    trees,
    ...stacks,
    ...(caret
      ? restoreCaret(caret, { panes: state.panes, trees }, entry.objectId, partOf(entry))
      : // A redo would leave it in front of the text that comes back.
        keepCaret({ ...state, trees, editing: undoing ? state.editing : null })),
  }
}

/** A block may have gone to another object by other ways than the history knows. */
const refuseDoubles = (entry: HistoryEntry, trees: OutlineState["trees"]): void => {
  const isOwn = (key: string) => parseTreeKey(key).objectId === entry.objectId
  for (const id of comingOrGoing(entry)) {
    const holders = [...trees].flatMap(([key, { blocks }]) => (blocks.has(id) ? key : []))
    if (holders.some(isOwn) && !holders.every(isOwn)) {
      throw new Error(`block ${id} is in another object by now`)
    }
  }
}

/** For a step of a time when nobody wrote: whoever writes by now goes on, where that can be seen. */
const keepCaret = (
  state: Pick<OutlineState, "panes" | "trees" | "editing">,
): Partial<OutlineState> => {
  const { editing } = state
  const written = editing && resolvePane(state, editing.pane)
  const id = written && nearestVisibleAncestor(written.tree, editing.id, written.scope)
  if (!id) return { editing: null, ...selectionState(state, null) }
  return id === editing.id ? {} : editingState({ pane: editing.pane, id, caret: "end" })
}

/** The caret fields for a snapshot, in whichever pane shows its outline now. */
const restoreCaret = (
  snapshot: CaretSnapshot,
  state: Pick<OutlineState, "panes" | "trees">,
  objectId: string,
  part: ObjectPart,
): Partial<OutlineState> => {
  const cleared = { editing: null, ...selectionState(state, null) }
  const { pane: oldPane } = snapshot.selection ?? snapshot.editing
  // Boxes are ticked and branches folded elsewhere than where one writes.
  const written = snapshot.editing && resolvePane(state, oldPane)
  const isElsewhere = written && (written.objectId !== objectId || written.part !== part)
  if (isElsewhere && written.tree.blocks.has(snapshot.editing.id)) {
    // Someone who has zoomed in since goes on writing there.
    const isShown = isVisible(written.tree, written.scope, snapshot.editing.id)
    return isShown ? { ...cleared, editing: snapshot.editing } : {}
  }
  const base = basePaneKey(oldPane)
  const pane = [oldPane, partPaneKey(base, part), base].find(key => {
    const shown = state.panes.get(key)
    return shown?.objectId === objectId && normalizePart(shown.part) === part
  })
  if (pane === undefined) {
    if (part !== "notes" && state.panes.get(base)?.objectId === objectId) {
      queueMicrotask(() => showRestored({ kind: "part", pane: base, objectId, part }))
    }
    return cleared
  }
  const tree = state.trees.get(treeKey(objectId, part))
  const { id } = snapshot.editing ?? { id: snapshot.selection.head }
  if (tree?.blocks.has(id) && !isInScope(tree, state.panes.get(pane)!.scope, id)) {
    queueMicrotask(() => showRestored({ kind: "outsideZoom", pane, caret: snapshot }))
  }
  if (snapshot.selection) {
    queueMicrotask(() => showRestored({ kind: "selected", pane, id }))
    return { editing: null, ...selectionState(state, { ...snapshot.selection, pane }) }
  }
  if (!tree?.blocks.has(id)) return cleared
  return { ...cleared, editing: { ...snapshot.editing, pane } }
}

const partOf = (change: PartChange): ObjectPart => normalizePart(change.part)
