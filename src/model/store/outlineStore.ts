/**
 * The one model of the running page and everything that changes it.
 *
 * Read with `outlineStore.getState()`, in components with `useOutlineStore(selector)`. Actions are
 * plain functions of this file, never members of the state: `dispatch({ type: "indent", ids })`.
 * Only loading, merging and refreshing write fields themselves, with `outlineStore.setState`.
 */
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import {
  type BlockTree,
  emptyTree,
  normalizePart,
  type ObjectPart,
  objectParts,
  treeKey,
} from "../blocks/block.ts"
import { nearestVisibleAncestor } from "../blocks/treeReading.ts"
import { opEvents, raiseEditEvents } from "../events/editEvents.ts"
import { translate } from "../i18n/translate.ts"
import type { ObjectRecord } from "../objects/objectRecord.ts"
import { type OpResult, runTreeOp, unchangedResult } from "../ops/applyTreeOp.ts"
import { moveToOtherTree } from "../ops/outlineMoves.ts"
import type { TreeOp } from "../ops/treeOp.ts"
import { captureCaret, focusText } from "./outlineHooks.ts"
import {
  type BlockSelection,
  basePaneKey,
  type CaretSnapshot,
  currentPane,
  type EditingState,
  editingState,
  initialOutlineState,
  type OutlineState,
  type PaneState,
  paneToWriteIn,
  partOfBlock,
  partPaneKey,
  type ReferencedBlock,
  resolvePane,
  resolveRedirect,
  type SaveState,
  selectionState,
  tabPaneKey,
} from "./outlineState.ts"
import { type ChangeSource, createStateStore, onceState } from "./stateStore.ts"
import {
  addStep,
  changeOf,
  joinStepsAbove,
  loseSteps,
  newStep,
  recordEdit,
  withoutStepsOf,
} from "./undoSteps.ts"

export const outlineStore = createStateStore(initialOutlineState)

const { getState, setState } = outlineStore

/** With `debug` in the address of the page, its console reaches the store as `__outline`. */
export const exposeStoreForDebug = (): void => {
  const query = new URLSearchParams(globalThis.location?.search)
  if (query.has("debug")) Object.assign(globalThis, { __outline: outlineStore })
}

// Caret, selection and panes

/** A caret whose pane defaults to the current one. */
type EditingTarget = Omit<EditingState, "pane"> & { readonly pane?: string }

export const setEditing = (editing: EditingTarget | null): void =>
  setState(state => editingState(editing && inPane(editing, currentPane(state))))

const inPane = (editing: EditingTarget, pane: string): EditingState => ({
  ...editing,
  pane: editing.pane ?? pane,
})

export const setSelection = (range: Omit<BlockSelection, "pane"> | null, pane?: string): void =>
  setState(state => {
    if (!range) return selectionState(state, null)
    const selection = { ...range, pane: pane ?? currentPane(state) }
    const old = state.selection
    const isSame =
      old?.pane === selection.pane && old.anchor === selection.anchor && old.head === selection.head
    return { editing: null, ...reselect(state, state.trees, isSame ? old : selection) }
  })

/**
 * The selection as these trees show it: without blocks when one of its ends is gone. Equal lists stay
 * the same value, so that nothing is drawn again.
 */
const reselect = (
  state: OutlineState,
  trees: OutlineState["trees"],
  selection: BlockSelection | null = state.selection,
): Partial<OutlineState> => {
  if (!selection) return {}
  const next = selectionState({ panes: state.panes, trees }, selection)
  const isSame =
    next.selectedList.length === state.selectedList.length &&
    next.selectedList.every((id, index) => id === state.selectedList[index])
  return isSame ? { selection: next.selection } : next
}

/** Clears the caret and the selection if their pane is being left. */
const leavePanes = (
  state: OutlineState,
  isClosing: (pane: string) => boolean,
): Partial<OutlineState> | null => {
  const pane = state.editing?.pane ?? state.selection?.pane
  if (pane === undefined || !isClosing(pane)) return null
  return { editing: null, ...selectionState(state, null) }
}

/**
 * Gives the keys back to a text that was covered, by a dialog for example. Without them the next letters
 * would be commands. The caret is only needed if the text has lost it. If the user has turned to another
 * text or selected lines, it stays there.
 */
export const resumeWriting = (caret: CaretSnapshot | null = null): void => {
  const state = outlineStore.getState()
  if (state.editing) focusText()
  const editing = state.editing || state.selection ? null : caret?.editing
  if (editing && resolvePane(state, editing.pane)?.tree.blocks.has(editing.id)) {
    setEditing({ ...editing, caret: { unscrolled: editing.caret } })
  }
}

export const showInMain = (objectId: string): void =>
  setState(state => {
    const isShown = state.panes.get("main")?.objectId === objectId
    if (state.objectId === objectId && isShown) return {}
    return {
      objectId,
      panes: state.panes.set("main", { objectId, scope: null }),
      ...leavePanes(state, pane => basePaneKey(pane) === "main"),
    }
  })

/**
 * Every view of an outline calls this while it is shown, and calls it with null when it goes. The caret
 * stays if the pane still shows its line.
 */
export const setPane = (key: string, pane: PaneState | null): void =>
  setState(state => {
    const shown = state.panes.get(key)
    if (isSamePane(shown ?? null, pane)) return {}
    const panes = pane ? state.panes.set(key, pane) : state.panes.delete(key)
    if (!shown) return { panes }
    // A new value makes the editor take the caret again, since the line is drawn anew.
    const editing = state.editing?.pane === key && captureCaret(state)?.editing
    if (!editing) return { panes, ...leavePanes(state, closing => closing === key) }
    return { panes, editing: caretAfterZoom({ panes, trees: state.trees }, editing) }
  })

/**
 * The caret after a pane was zoomed. In the whole note, parts and open tabs have panes of their own, so
 * it may move to one of these.
 */
const caretAfterZoom = (
  state: Pick<OutlineState, "panes" | "trees">,
  editing: EditingState,
): EditingState | null => {
  const { pane } = editing
  const shown = resolvePane(state, pane)
  const part = shown && partOfBlock(state.trees, shown.objectId, editing.id)
  if (!part) return null
  const { tree, scope } = shown
  if (part !== shown.part) return scope ? null : { ...editing, pane: partPaneKey(pane, part) }
  const id = nearestVisibleAncestor(tree, editing.id, scope)
  if (!id) return null
  if (id === editing.id) return editing
  if (tree.blocks.get(id)?.kind === "tabs") return { ...editing, pane: tabPaneKey(pane, id) }
  return { pane, id, caret: "end" }
}

const isSamePane = (a: PaneState | null, b: PaneState | null): boolean => {
  if (!a || !b) return a === b
  const samePart = normalizePart(a.part) === normalizePart(b.part)
  return a.objectId === b.objectId && a.scope === b.scope && samePart
}

// Loaded data

/** Resolves once all notes of the device have been read. */
export const whenNotesRead = (): Promise<void> =>
  new Promise(resolve =>
    onceState(outlineStore, ({ saveState }) => saveState !== "loading", resolve),
  )

export const setTree = (key: string, tree: BlockTree): void =>
  setState(({ trees }) => (trees.get(key) === tree ? {} : { trees: new Map(trees).set(key, tree) }))

export const setObjects = (objects: readonly ObjectRecord[]): void =>
  setState({ objects: PersistentMap.from(objects.map(object => [object.id, object])) })

export const upsertObject = (object: ObjectRecord): void =>
  setState(({ objects }) => ({ objects: objects.set(object.id, object) }))

export const upsertObjects = (objects: readonly ObjectRecord[]): void =>
  setState(state => {
    const next = state.objects.edit()
    for (const object of objects) next.set(object.id, object)
    return { objects: next.finish() }
  })

/** Removes the object with everything that is loaded of it, and its steps. */
export const removeObject = (objectId: string): void =>
  setState(state => {
    const trees = new Map(state.trees)
    const hadTrees = objectParts.filter(part => trees.delete(treeKey(objectId, part))).length > 0
    return {
      objects: state.objects.delete(objectId),
      ...(hadTrees && { trees }),
      ...(state.favorites.includes(objectId) && {
        favorites: state.favorites.filter(id => id !== objectId),
      }),
      ...withoutStepsOf(state, objectId),
    }
  })

export const setFavorites = (favorites: readonly string[]): void => setState({ favorites })

export const bumpDataVersion = (): void =>
  setState(state => ({ dataVersion: state.dataVersion + 1 }))

/** Null stands for a block that is gone. An absent one has yet to be loaded. */
export const setRefBlocks = (
  found: ReadonlyMap<string, ReferencedBlock | null | undefined>,
): void =>
  setState(state => {
    const refBlocks = state.refBlocks.edit()
    for (const [id, block] of found) {
      if (block === undefined) refBlocks.delete(id)
      else refBlocks.set(id, block)
    }
    return { refBlocks: refBlocks.finish() }
  })

/** Replaces the counts of all loaded blocks of an object. */
export const setRefCounts = (objectId: string, counts: ReadonlyMap<string, number>): void =>
  setState(state => {
    const refCounts = state.refCounts.edit()
    for (const part of objectParts) {
      const blocks = state.trees.get(treeKey(objectId, part))?.blocks
      if (!blocks) continue
      // Few blocks are referenced: look through whichever map is smaller.
      if (state.refCounts.size < blocks.size) {
        for (const id of state.refCounts.keys()) if (blocks.has(id)) refCounts.delete(id)
      } else for (const id of blocks.keys()) refCounts.delete(id)
    }
    for (const [id, count] of counts) refCounts.set(id, count)
    return { refCounts: refCounts.finish() }
  })

/** Once a page keeps its changes only in memory, it does so to its end. */
export const setSaveState = (
  saveState: SaveState,
  saveError: OutlineState["saveError"] = null,
): void =>
  setState(state => {
    if (state.saveState === "memory") return {}
    const saving = { saveState, saveError }
    if (saveState === "memory") return { ...saving, savingWhileLoading: null }
    return state.savingWhileLoading ? { savingWhileLoading: saving } : saving
  })

const saved = { saveState: "saved", saveError: null } as const

/** Shows a first page that can be written in, while all other records are still being read. */
export const showWhileLoading = (objects: readonly ObjectRecord[]): void => {
  setState({ savingWhileLoading: saved })
  upsertObjects(objects)
}

/** All notes have been read, and the first one is shown. */
export const endLoading = (): void =>
  setState(({ saveState, savingWhileLoading }) => ({
    savingWhileLoading: null,
    ...(saveState === "loading" && (savingWhileLoading ?? saved)),
  }))

// Edits, which do nothing while a merge swaps data

/** A pane, or the outline of an object whether it is shown or not. The default is the current pane. */
export type DispatchTarget = string | { readonly objectId: string; readonly part?: ObjectPart }

/** Further fields for the state change of an edit. Called only if the edit changed something. */
export type AfterEdit = (
  result: OpResult,
  pane: string,
  next: Pick<OutlineState, "panes" | "trees">,
) => Partial<OutlineState> | null

interface DispatchOptions {
  readonly history?: boolean
  readonly source?: ChangeSource
}

/** Tells the user at once when pasting or joining would make a block's text too long. */
const runOp: typeof runTreeOp = (...edit) => {
  const result = runTreeOp(...edit)
  if (result.isTooLong) showErrorToast(translate("errors.textTooLong"), { id: "text-too-long" })
  return result
}

/** Runs one edit of an outline, as one step of undo unless `history` is false. */
export const dispatch = (
  op: TreeOp,
  after?: AfterEdit,
  target?: DispatchTarget,
  { history = true, source }: DispatchOptions = {},
): OpResult => {
  const state = getState()
  const place = state.mergeBusy ? null : placeOf(state, target)
  if (!place) return unchangedResult(emptyTree)
  const { objectId, part, tree } = place
  const now = Date.now()
  const result = runOp(tree, op, now, place.scope, titlesIn(state))
  if (!result.changed) return result
  const key = treeKey(objectId, part)
  const trees = new Map(state.trees).set(key, result.tree)
  setState(
    {
      trees,
      ...(history && recordEdit(state, op, place, result, now)),
      ...reselect(state, trees),
      ...after?.(result, place.pane, { panes: state.panes, trees }),
    },
    source,
  )
  raiseEditEvents(opEvents(op, tree, result.tree, objectId), objectId, key)
  return result
}

const placeOf = (state: OutlineState, target: DispatchTarget = currentPane(state)) => {
  if (typeof target === "string") return resolvePane(state, paneToWriteIn(state, target))
  const { objectId } = target
  const part = normalizePart(target.part)
  const tree = state.trees.get(treeKey(objectId, part))
  return tree ? { pane: currentPane(state), objectId, part, scope: null, tree } : null
}

const titlesIn =
  ({ objects, redirects }: OutlineState) =>
  (id: string): string | undefined =>
    objects.get(resolveRedirect(id, redirects))?.title

/** Like `dispatch`, and puts the caret where the operation points, or else to the fallback. */
export const dispatchAndFocus = (
  op: TreeOp,
  fallback?: EditingTarget | null,
  target?: DispatchTarget,
): OpResult =>
  dispatch(
    op,
    ({ focus }, pane) => {
      if (focus) return editingState({ pane, id: focus.id, caret: focus.at })
      return fallback ? editingState(inPane(fallback, pane)) : null
    },
    target,
  )

/** Like `dispatch`, and selects the blocks that the operation names. */
export const dispatchAndSelect = (op: TreeOp, target?: DispatchTarget): OpResult =>
  dispatch(
    op,
    ({ select }, pane, next) =>
      select && { editing: null, ...selectionState(next, { pane, ...select }) },
    target,
  )

/**
 * Runs one edit on several parts of an object, as one step. Parts that aren't loaded are skipped.
 */
export const dispatchAllParts = (
  objectId: string,
  op: TreeOp,
  parts: readonly ObjectPart[] = objectParts,
): readonly { readonly part: ObjectPart; readonly result: OpResult }[] => {
  const state = getState()
  if (state.mergeBusy) return []
  const now = Date.now()
  const results = parts.flatMap(part => {
    const tree = state.trees.get(treeKey(objectId, part))
    return tree ? [{ part, result: runOp(tree, op, now, null, titlesIn(state)) }] : []
  })
  const changed = results.filter(({ result }) => result.changed)
  if (!changed.length) return results
  const trees = new Map(state.trees)
  for (const { part, result } of changed) trees.set(treeKey(objectId, part), result.tree)
  const changes = changed.map(({ part, result }) => changeOf(treeKey(objectId, part), result))
  setState({
    trees,
    ...addStep(state, newStep({ objectId, changes, before: captureCaret(state), time: now })),
    ...reselect(state, trees),
  })
  return results
}

/** Moves the selected blocks of a pane to the end of another part of the same object. */
export const moveBlocksToPart = (
  paneKey: string,
  ids: readonly string[],
  part: ObjectPart,
  after: AfterEdit = () => ({ editing: null }),
): boolean => {
  const state = getState()
  const pane = state.mergeBusy ? null : resolvePane(state, paneKey)
  if (!pane || pane.part === part) return false
  const { objectId } = pane
  const target = state.trees.get(treeKey(objectId, part))
  const now = Date.now()
  const move = target && moveToOtherTree(pane.tree, target, ids, now, pane.scope)
  if (!move) return false
  const [from, to] = [treeKey(objectId, pane.part), treeKey(objectId, part)]
  const trees = new Map(state.trees).set(from, move.source.tree).set(to, move.target.tree)
  const { source, focus } = move
  const changes = [changeOf(from, source), changeOf(to, move.target)]
  const result = { ...unchangedResult(source.tree), ...source, focus, changed: true }
  setState({
    trees,
    ...addStep(state, newStep({ objectId, changes, before: captureCaret(state), time: now })),
    ...reselect(state, trees),
    ...after(result, paneKey, { panes: state.panes, trees }),
  })
  return true
}

// Steps of undo

/** Closes the newest step, so that the next edit begins one of its own. */
export const breakHistoryGroup = (): void =>
  setState(({ undoStack }) => {
    const newest = undoStack.at(-1)
    if (!newest?.mergeKey) return {}
    return { undoStack: [...undoStack.slice(0, -1), { ...newest, mergeKey: null }] }
  })

/** Makes all edits of `run` one step, which nothing before or after joins. */
export const historyGroup = (run: () => void): void => {
  breakHistoryGroup()
  const below = getState().undoStack.at(-1)
  run()
  setState(state => joinStepsAbove(state, below))
  breakHistoryGroup()
}

/**
 * Sets where the caret goes when the newest step is undone: to where it was before typed text was converted,
 * which can be in another line by now.
 */
export const setUndoCaret = (caret: number, id?: string): void =>
  setState(({ undoStack }) => {
    const newest = undoStack.at(-1)
    const editing = newest?.before?.editing
    if (!editing) return {}
    const before = { editing: { ...editing, ...(id && { id }), caret } }
    return { undoStack: [...undoStack.slice(0, -1), { ...newest, before }] }
  })

/** Lets the next edit of the same text join the newest step, however long ago that was. */
export const holdHistoryGroup = (): void =>
  setState(({ undoStack }) => {
    const newest = undoStack.at(-1)
    if (!newest?.mergeKey) return {}
    return { undoStack: [...undoStack.slice(0, -1), { ...newest, time: Date.now() }] }
  })

/** For outlines that were replaced from outside, where their steps no longer fit. */
export const dropHistory = (objectIds: Iterable<string>): void =>
  setState(state => loseSteps(state, objectIds))
