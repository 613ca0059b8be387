/** The steps of the history: how edits become steps, and how steps are undone or redone. */
import { sameValue } from "#shared/lib/sameValue.ts"
import { type Block, type BlockTree, parseTreeKey, treeKey } from "../blocks/block.ts"
import { applyTreePatches, type TreePatch } from "../blocks/treeDraft.ts"
import type { OpResult } from "../ops/applyTreeOp.ts"
import type { TreeOp } from "../ops/treeOp.ts"
import { caretBefore, caretBehindRedone, caretInSight, restoreCaret } from "./historyCaret.ts"
import { captureCaret } from "./outlineHooks.ts"
import type {
  HistoryDirection,
  HistoryEntry,
  OutlineChange,
  OutlineState,
  ResolvedPane,
} from "./outlineState.ts"

const historyLimit = 200
/** Typing that goes on within this time stays one step. */
const mergeWindow = 1000

type Stacks = Pick<OutlineState, "undoStack" | "redoStack">

/** Edits with the same key may become one step: writing in one block or one table cell. */
const mergeKeyOf = (op: TreeOp, tree: string, { focus }: OpResult): string | null => {
  if (op.type === "setContent") return `setContent:${tree}:${op.id}`
  // Text that is typed next belongs to the same step.
  if (op.type === "writeOver" && focus) return `setContent:${tree}:${focus.id}`
  if (op.type === "setTableCell") return `cell:${tree}:${op.id}:${op.row}:${op.column}`
  return null
}

/** The undo and redo stacks after an edit, which joins the newest step or becomes a step of its own. */
export const recordEdit = (
  state: OutlineState,
  op: TreeOp,
  { objectId, part, tree }: Pick<ResolvedPane, "objectId" | "part" | "tree">,
  result: OpResult,
  now: number,
): Stacks => {
  const key = treeKey(objectId, part)
  if (op.type === "commitTask" || op.type === "describeLink") {
    return joinAnswer(state, op.id, key, result)
  }
  const mergeKey = mergeKeyOf(op, key, result)
  const newest = state.undoStack.at(-1)
  const isBegun = mergeKey !== null && op.type !== "writeOver" && newest?.mergeKey === mergeKey
  if (isBegun && now - newest.time < mergeWindow) {
    const changes = newest.changes.map(change => ({
      key,
      patches: joinPatches(change.patches, result.patches),
      inversePatches: joinPatches(result.inversePatches, change.inversePatches),
    }))
    const entries = changes.every(changesNothing) ? [] : [{ ...newest, changes, time: now }]
    return { undoStack: [...state.undoStack.slice(0, -1), ...entries], ...noRedo }
  }
  const changes = [changeOf(key, result)]
  const before = caretBefore(state, op, tree, result.tree)
  return pushEntry(state, newEntry({ objectId, changes, before, mergeKey, time: now }))
}

/**
 * Adds a change that nobody made by hand: a draft becomes a task, or a video gets its title. It is no
 * step of its own, but is undone with the last step that changed the block or left it.
 */
const joinAnswer = (
  { undoStack, redoStack }: Stacks,
  id: string,
  key: string,
  result: OpResult,
): Stacks => {
  const at = undoStack.findLastIndex(entry =>
    entry.changes.some(
      change =>
        change.key === key &&
        (entry.before?.editing?.id === id ||
          change.patches.some(patch => patch.type !== "children" && patch.id === id)),
    ),
  )
  const entry = undoStack[at]
  if (!entry) return { undoStack, redoStack }
  // The patches aren't folded into one: a later step may bring back the text in between, and
  // `blocksOfLaterWords` has to know it.
  const changes = entry.changes.map(change =>
    change.key === key
      ? {
          ...change,
          patches: [...change.patches, ...result.patches],
          inversePatches: [...result.inversePatches, ...change.inversePatches],
        }
      : change,
  )
  return { undoStack: undoStack.with(at, { ...entry, changes, mergeKey: null }), redoStack }
}

export const changeOf = (
  key: string,
  { patches, inversePatches }: Omit<OutlineChange, "key">,
): OutlineChange => ({ key, patches, inversePatches })

const invert = ({ key, patches, inversePatches }: OutlineChange): OutlineChange => ({
  key,
  patches: inversePatches,
  inversePatches: patches,
})

/** The step with other patches, both ways and in all its outlines. */
const mapPatches = (
  entry: HistoryEntry,
  map: (patches: readonly TreePatch[], key: string) => readonly TreePatch[],
): HistoryEntry => ({
  ...entry,
  changes: entry.changes.map(({ key, patches, inversePatches }) => ({
    key,
    patches: map(patches, key),
    inversePatches: map(inversePatches, key),
  })),
})

export const newEntry = (
  entry: Pick<HistoryEntry, "objectId" | "time"> & Partial<HistoryEntry>,
): HistoryEntry => ({ changes: [], before: null, after: null, mergeKey: null, ...entry })

/** A new step empties the redo stack. Beyond the limit the oldest step falls out. */
export const pushEntry = (state: Stacks, entry: HistoryEntry): Stacks => ({
  undoStack: [...state.undoStack, entry].slice(-historyLimit),
  ...noRedo,
})

const noRedo = { redoStack: [] } satisfies Partial<OutlineState>

/**
 * Joins two lists of patches. Changes of the same members fold into one, so that an hour of typing in a
 * block weighs no more than a word.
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

/**
 * Whether the step ends where it began, as when the name of a command was typed and removed.
 * Undoing it would do nothing.
 */
const changesNothing = ({ patches, inversePatches }: OutlineChange): boolean =>
  patches.every((patch, index) => {
    const inverse = inversePatches[index]
    return (
      patch.type === "members" &&
      inverse?.type === "members" &&
      patch.id === inverse.id &&
      sameValue({ ...patch.members, lastUpdated: 0 }, { ...inverse.members, lastUpdated: 0 })
    )
  })

/** The stacks after `change` was made to every block that a step could bring back. */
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
  const inEntry = (entry: HistoryEntry) =>
    mapPatches(entry, (patches, key) => patches.map(patch => inPatch(trees.get(key), patch)))
  return { undoStack: undoStack.map(inEntry), redoStack: redoStack.map(inEntry) }
}

// Steps that are lost, since their outline was replaced from outside

/** The blocks that the step creates or deletes. */
const comingOrGoing = (entry: HistoryEntry): string[] =>
  entry.changes.flatMap(({ patches }) =>
    patches.flatMap(patch => (patch.type === "block" ? patch.id : [])),
  )

/**
 * Adds the steps of other objects that moved the same blocks there or away. If only one of two such
 * steps were lost, the other could double the block or delete it for good.
 */
const withMovePartners = (
  stack: readonly HistoryEntry[],
  steps: readonly HistoryEntry[],
): ReadonlySet<HistoryEntry> => {
  const found = new Set(steps)
  if (!found.size) return found
  const stepsOfBlock = new Map<string, HistoryEntry[]>()
  for (const entry of stack) {
    for (const id of comingOrGoing(entry)) {
      const known = stepsOfBlock.get(id)
      if (known) known.push(entry)
      else stepsOfBlock.set(id, [entry])
    }
  }
  // The loop also visits the steps that it adds.
  for (const entry of found) {
    for (const id of comingOrGoing(entry)) {
      for (const other of stepsOfBlock.get(id) ?? []) {
        if (other.objectId !== entry.objectId) found.add(other)
      }
    }
  }
  return found
}

const asLost = ({ objectId, time }: HistoryEntry): HistoryEntry =>
  newEntry({ objectId, time, isLost: true })

const loseIn = (
  stack: readonly HistoryEntry[],
  objectIds: ReadonlySet<string>,
): readonly HistoryEntry[] => {
  const own = stack.filter(entry => !entry.transaction && objectIds.has(entry.objectId))
  const lost = withMovePartners(stack, own)
  if (!lost.size) return stack
  const last = new Map(stack.flatMap(entry => (lost.has(entry) ? [[entry.objectId, entry]] : [])))
  return stack.flatMap(entry => {
    if (last.get(entry.objectId) === entry) return asLost(entry)
    return lost.has(entry) || (entry.isLost && last.has(entry.objectId)) ? [] : entry
  })
}

/**
 * Replaces all steps of these objects by one that is marked as lost: it only tells the user
 * why there is nothing to undo.
 */
export const loseSteps = (state: Stacks, objectIds: Iterable<string>): Stacks => {
  const ids = new Set(objectIds)
  return { undoStack: loseIn(state.undoStack, ids), redoStack: loseIn(state.redoStack, ids) }
}

/** The stacks after the object was removed. */
export const withoutStepsOf = (state: Stacks, objectId: string): Stacks => {
  const { undoStack, redoStack } = loseSteps(state, [objectId])
  const rest = (stack: readonly HistoryEntry[]) =>
    stack.some(entry => entry.objectId === objectId)
      ? stack.filter(entry => entry.objectId !== objectId)
      : stack
  return { undoStack: rest(undoStack), redoStack: rest(redoStack) }
}

// Taking a step

export const stackOf = (state: Stacks, direction: HistoryDirection): readonly HistoryEntry[] =>
  direction === "undo" ? state.undoStack : state.redoStack

/** Whether an outline that the step has changed isn't there any more. */
export const isGone = (
  { trees }: Pick<OutlineState, "trees">,
  { transaction, isLost, changes }: HistoryEntry,
): boolean => !transaction && (isLost || changes.some(({ key }) => !trees.has(key)))

/**
 * The stacks after a step was undone or redone: `newest`, or one below it. An undone step can only be
 * redone if no edit came in the meantime. `taken` is the step with the states that it really had.
 */
export const afterStep = (
  state: OutlineState,
  entry: HistoryEntry,
  direction: HistoryDirection,
  newest: HistoryEntry | undefined,
  taken = entry,
): Stacks => {
  const undoStack = state.undoStack.filter(other => other !== entry)
  const redoStack = state.redoStack.filter(other => other !== entry)
  if (direction === "undo") {
    if (state.undoStack.at(-1) !== newest) return { undoStack, redoStack }
    const undone = taken.transaction ? taken : { ...taken, after: captureCaret(state) }
    return { undoStack, redoStack: [...redoStack, undone] }
  }
  // Without a merge key, later typing can't join a step that was redone.
  const redone = taken.transaction ? taken : { ...taken, mergeKey: null }
  const place = newest ? undoStack.indexOf(newest) + 1 : 0
  return { undoStack: undoStack.toSpliced(place, 0, redone), redoStack }
}

/**
 * The stacks without a step that no longer fits, and without those of the same object right below it
 * that don't fit either: the user is told only once.
 */
export const withoutUnfit = (
  state: OutlineState,
  entry: HistoryEntry,
  direction: HistoryDirection,
): Partial<Stacks> => {
  const stack = stackOf(state, direction)
  const unfit = withMovePartners(stack, [entry])
  const isUnfit = (other: HistoryEntry) =>
    unfit.has(other) ||
    (!entry.transaction &&
      !other.transaction &&
      other.objectId === entry.objectId &&
      !fits(state, other, direction))
  const at = stack.indexOf(entry)
  const end = stack.findLastIndex((other, index) => index < at && !isUnfit(other)) + 1
  const rest = [...stack.slice(0, end), ...stack.slice(at + 1)].filter(other => !unfit.has(other))
  return direction === "undo" ? { undoStack: rest } : { redoStack: rest }
}

const fits = (state: OutlineState, entry: HistoryEntry, direction: HistoryDirection): boolean => {
  if (isGone(state, entry)) return false
  try {
    applyPatches(state, entry, direction)
    return true
  } catch {
    return false
  }
}

/**
 * Splits a step that is undone below later ones into what still fits and the rest. Only a step that
 * leaves all blocks in their places can be split, block by block.
 */
export const splitByFit = (
  state: OutlineState,
  entry: HistoryEntry,
): Readonly<Record<"fitting" | "rest", HistoryEntry | null>> => {
  if (fits(state, entry, "undo")) return { fitting: entry, rest: null }
  const staysInPlace = entry.changes.every(({ patches }) =>
    patches.every(({ type }) => type === "members"),
  )
  if (!staysInPlace) return { fitting: null, rest: entry }
  const unfit = new Set(
    entry.changes.flatMap(change => {
      const tree = state.trees.get(change.key)
      const gone = change.patches.flatMap(patch =>
        patch.type === "members" && !tree?.blocks.has(patch.id) ? patch.id : [],
      )
      return tree ? [...gone, ...blocksOfLaterWords(tree, change)] : gone
    }),
  )
  const half = (isUnfit: boolean): HistoryEntry | null => {
    const part = mapPatches(entry, patches =>
      patches.filter(patch => patch.type === "members" && unfit.has(patch.id) === isUnfit),
    )
    return part.changes.some(({ patches }) => patches.length) ? part : null
  }
  return { fitting: half(false), rest: half(true) }
}

/** The outlines and the caret after an edit was undone or redone. Throws when the edit no longer fits. */
export const applyEntry = (
  state: OutlineState,
  entry: HistoryEntry,
  direction: HistoryDirection,
): Partial<OutlineState> => {
  const trees = applyPatches(state, entry, direction)
  const undoing = direction === "undo"
  const caret = undoing ? entry.before : entry.after
  return {
    trees,
    ...(caret
      ? restoreCaret(caret, { panes: state.panes, trees }, entry.changes)
      : undoing
        ? caretInSight({ ...state, trees })
        : caretBehindRedone(state, trees)),
  }
}

const applyPatches = (
  state: Pick<OutlineState, "trees">,
  entry: HistoryEntry,
  direction: HistoryDirection,
): OutlineState["trees"] => {
  const trees = new Map<string, BlockTree>(state.trees)
  for (const change of direction === "undo" ? entry.changes.map(invert) : entry.changes) {
    const tree = trees.get(change.key)!
    const [changed] = blocksOfLaterWords(tree, change)
    if (changed !== undefined) throw new Error(`block ${changed} was changed since`)
    trees.set(change.key, applyTreePatches(tree, change.patches))
  }
  refuseDoubles(entry, trees)
  return trees
}

/**
 * The blocks whose text has since been changed to something that the step doesn't know.
 * Undoing would lose those words.
 */
const blocksOfLaterWords = (
  { blocks }: BlockTree,
  { patches, inversePatches }: OutlineChange,
): string[] => {
  const versions = new Map<string, Partial<Block>[]>()
  for (const patch of [...patches, ...inversePatches]) {
    if (patch.type === "children") continue
    const known = versions.get(patch.id) ?? []
    versions.set(patch.id, known)
    if (patch.type === "members") known.push(patch.members)
    else if (patch.block) known.push({ kind: undefined, props: undefined, ...patch.block } as Block)
  }
  return [...versions].flatMap(([id, known]) => {
    const block = blocks.get(id)
    if (!block) return []
    const isKnown = (name: "content" | "kind" | "props") => {
      const named = known.filter(version => name in version)
      const wordsOf = ({ [name]: value }: Partial<Block>) =>
        name === "props" ? (value as Block["props"])?.cells : value
      return !named.length || named.some(each => sameValue(wordsOf(each), wordsOf(block)))
    }
    return isKnown("content") && isKnown("kind") && isKnown("props") ? [] : id
  })
}

/**
 * Throws when a block that the step brings back is in another object by now: it may have
 * moved there without a step.
 */
const refuseDoubles = (entry: HistoryEntry, trees: OutlineState["trees"]): void => {
  const isOwn = ([key]: readonly [string, BlockTree]) =>
    parseTreeKey(key).objectId === entry.objectId
  const own = [...trees].filter(isOwn)
  const here = new Set(
    comingOrGoing(entry).filter(id => own.some(([, tree]) => tree.blocks.has(id))),
  )
  if (!here.size) return
  for (const other of trees) {
    if (isOwn(other)) continue
    const { blocks } = other[1]
    // Both the step and the outline may have thousands of blocks, so the shorter list is searched.
    const double =
      blocks.size < here.size
        ? [...blocks.keys()].find(id => here.has(id))
        : [...here].find(id => blocks.has(id))
    if (double) throw new Error(`block ${double} is in another object by now`)
  }
}
