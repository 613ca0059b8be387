import { PersistentMap } from "#shared/lib/persistentMap.ts"
import {
  type Block,
  type BlockProps,
  type BlockRange,
  type BlockTree,
  normalizePart,
  type ObjectPart,
  objectParts,
  parseTreeKey,
  treeKey,
} from "../blocks/block.ts"
import type { TreePatch } from "../blocks/treeDraft.ts"
import { selectionRange } from "../blocks/treeSelection.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import type { Issue } from "../errors/appError.ts"
import type { CellPlace } from "../kinds/table.ts"
import type { ObjectRecord } from "../objects/objectRecord.ts"

/** Everything that the running page knows: what is loaded, shown, edited and selected. */
export interface OutlineState {
  /** The object shown in the main pane. */
  readonly objectId: string | null
  /** Every loaded object, those in the trash included. */
  readonly objects: PersistentMap<ObjectRecord>
  /** A merge or the undo of one swaps data; edits are refused meanwhile. */
  readonly mergeBusy: boolean
  /** The object that a merged object went into, by its old id. */
  readonly redirects: PersistentMap<string>
  /** Object ids in the user's order. */
  readonly favorites: readonly string[]
  /** Rises whenever data from the database has changed, but not by edits on this page. */
  readonly dataVersion: number
  /** Referenced blocks of objects that are not loaded; null when there is no such block. */
  readonly refBlocks: PersistentMap<ReferencedBlock | null>
  /** How many references point to a block of a loaded tree. */
  readonly refCounts: PersistentMap<number>
  /** The loaded outlines by `treeKey`. */
  readonly trees: ReadonlyMap<string, BlockTree>
  readonly panes: PersistentMap<PaneState>
  /** The block that holds the caret. Never set together with `selection`. */
  readonly editing: EditingState | null
  readonly selection: BlockSelection | null
  /** The blocks of the selection, derived from it. */
  readonly selected: ReadonlySet<string>
  /** The same blocks in visible order. */
  readonly selectedList: readonly string[]
  readonly saveState: SaveState
  readonly saveError: Issue | string | null
  /**
   * Set while only today's page is loaded and all other notes are still being read. Holds how saving
   * goes, for `saveState` to show afterwards. Until then nobody knows which titles are taken.
   */
  readonly savingWhileLoading: Pick<OutlineState, "saveState" | "saveError"> | null
  /** The newest step is the last one, in both stacks. */
  readonly undoStack: readonly UndoStep[]
  readonly redoStack: readonly UndoStep[]
}

export type SaveState = "loading" | "saving" | "saved" | "unsaved" | "error" | "memory"

export interface ReferencedBlock {
  readonly objectId: string
  readonly content: InlineContent
  readonly kind?: string
  readonly props?: BlockProps
}

export interface PaneState {
  readonly objectId: string
  /** The block that the pane is zoomed into. */
  readonly scope: string | null
  /** Absent for the notes, the main part. */
  readonly part?: ObjectPart
}

/**
 * Where the caret goes: an offset into the text form of the block, an end of it, or a place on the
 * screen that the editor finds if the `offset` there isn't known (`line` when it comes from a neighbouring block by an arrow key).
 */
export type CaretRequest =
  | number
  | "start"
  | "end"
  | { readonly x: number; readonly y: number; readonly offset?: number }
  | { readonly x: number; readonly line: "first" | "last" }
  /** A caret that the program puts somewhere, or that comes back. The page doesn't scroll to it. */
  | { readonly unscrolled: CaretRequest }

export interface EditingState {
  readonly pane: string
  readonly id: string
  readonly caret: CaretRequest
  /** Set while the caret is in a table cell. */
  readonly cell?: CellPlace
}

/** The visible blocks of a pane from one to another, in either direction. */
export interface BlockSelection extends BlockRange {
  readonly pane: string
  /**
   * Where a word goes that is typed now: in place of lines that the user has chosen, to the caret that Escape has
   * left, and otherwise below the lines.
   */
  readonly word?: "inPlace" | EditingState
}

/** What a step remembers of the caret. */
export type CaretSnapshot =
  | { readonly selection: BlockSelection; readonly editing?: undefined }
  | { readonly editing: EditingState; readonly selection?: undefined }

/** What was changed in one outline, both ways. */
export interface OutlineChange {
  /** The tree key of the outline. */
  readonly key: string
  readonly patches: readonly TreePatch[]
  readonly inversePatches: readonly TreePatch[]
}

export type UndoDirection = "undo" | "redo"

/**
 * The data beyond outlines that a step has changed, such as the status of tasks, or which notes are
 * in the trash. `undo` and `redo` are the states that these bring about, as plain data.
 */
export interface DataChange<State = unknown> {
  readonly kind: DataChangeKind<State>
  readonly undo: State
  readonly redo: State
}

export interface DataChangeKind<State> {
  /** Brings the data from one state to the other. Throws if that is only possible later. */
  move(from: State, to: State): StepAnswer<State> | Promise<StepAnswer<State>>
}

/** The result of undoing or redoing a step. */
export type StepAnswer<State = unknown> =
  | "done"
  /** The step was taken, but between these states and not between its own. */
  | { readonly from: State; readonly to: State }
  /** The data was changed again after the step. */
  | "noLongerFits"
  /** The database refused the change, and `saveError` says why. */
  | "notSaved"

/** One step of undo and redo. */
export interface UndoStep {
  readonly objectId: string
  /** What the action changed in the outlines of the object. */
  readonly changes: readonly OutlineChange[]
  /** The caret to restore after an undo. */
  readonly before: CaretSnapshot | null
  /** The caret to restore after a redo; null until the entry has been undone once. */
  readonly after: CaretSnapshot | null
  /** An edit with the same key joins the entry, if it follows at once. */
  readonly mergeKey: string | null
  /** The time of the last edit in the entry. */
  readonly time: number
  /** Takes the place of `changes` when the action changed more than outlines. */
  readonly dataChange?: DataChange
  /** The outline was replaced from outside, so that the step can't fit any more. */
  readonly isLost?: true
}

const nothingSelected: Pick<OutlineState, "selection" | "selected" | "selectedList"> = {
  selection: null,
  selected: new Set(),
  selectedList: [],
}

export const initialOutlineState: OutlineState = {
  objectId: null,
  objects: PersistentMap.empty(),
  mergeBusy: false,
  redirects: PersistentMap.empty(),
  favorites: [],
  dataVersion: 0,
  refBlocks: PersistentMap.empty(),
  refCounts: PersistentMap.empty(),
  trees: new Map(),
  panes: PersistentMap.empty(),
  editing: null,
  ...nothingSelected,
  saveState: "loading",
  saveError: null,
  savingWhileLoading: null,
  undoStack: [],
  redoStack: [],
}

/** How saving goes, even while `savingWhileLoading` keeps it from being shown. */
export const savingOf = ({ saveState, savingWhileLoading }: OutlineState): SaveState =>
  savingWhileLoading?.saveState ?? saveState

/** The pane of a part under a base pane: the agency of the main page is `part:agency:main`. */
export const partPaneKey = (base: string, part: ObjectPart): string =>
  part === "notes" ? base : `part:${part}:${base}`

export const basePaneKey = (key: string): string => /^part:[^:]*:(.*)$/s.exec(key)?.[1] ?? key

/** The pane that shows what is inside the open tab. */
export const tabPaneKey = (pane: string, tabsId: string): string => `tabs:${pane}:${tabsId}`

/** The tabs block whose open tab a pane shows, and the pane that the block stands in. */
export const tabsOfPane = (
  pane: string,
): { readonly pane: string; readonly tabsId: string } | null => {
  if (!pane.startsWith("tabs:")) return null
  const end = pane.lastIndexOf(":")
  return { pane: pane.slice(5, end), tabsId: pane.slice(end + 1) }
}

/** The pane around all tabs that a pane stands in. */
export const paneAroundTabs = (pane: string): string => {
  const tabs = tabsOfPane(pane)
  return tabs ? paneAroundTabs(tabs.pane) : pane
}

/** The pane that shows the note in which a part or a tab stands. */
export const notePane = (pane: string): string => basePaneKey(paneAroundTabs(pane))

/** Whether the pane stands in the right panel rather than in the main area. */
export const isPanelPane = (pane: string): boolean => notePane(pane).startsWith("panel:")

/** The pane to write in. While it is zoomed into tabs, that is the pane of the open one. */
export const paneToWriteIn = (state: Pick<OutlineState, "panes">, pane: string): string => {
  const { scope } = state.panes.get(pane) ?? {}
  const inside = scope ? tabPaneKey(pane, scope) : pane
  return state.panes.has(inside) ? inside : pane
}

/** The pane that an edit without a target goes to. */
export const currentPane = (state: Pick<OutlineState, "editing" | "selection">): string =>
  state.editing?.pane ?? state.selection?.pane ?? "main"

/** The selected blocks, else the one with the caret. */
export const currentBlocks = ({
  editing,
  selection,
  selectedList,
}: Pick<OutlineState, "editing" | "selection" | "selectedList">): {
  readonly pane: string
  readonly ids: readonly string[]
} | null => {
  if (selection) return { pane: selection.pane, ids: selectedList }
  return editing && { pane: editing.pane, ids: [editing.id] }
}

export interface ResolvedPane {
  readonly pane: string
  readonly objectId: string
  readonly part: ObjectPart
  readonly scope: string | null
  readonly tree: BlockTree
}

/** Null while the pane is not shown or its outline is not loaded. */
export const resolvePane = (
  state: Pick<OutlineState, "panes" | "trees">,
  pane: string,
): ResolvedPane | null => {
  const shown = state.panes.get(pane)
  if (!shown) return null
  const part = normalizePart(shown.part)
  const tree = state.trees.get(treeKey(shown.objectId, part))
  return tree ? { pane, objectId: shown.objectId, part, scope: shown.scope, tree } : null
}

export const findBlock = (
  trees: OutlineState["trees"],
  blockId: string,
): { block: Block; objectId: string; part: ObjectPart } | null => {
  for (const [key, tree] of trees) {
    const block = tree.blocks.get(blockId)
    if (block) return { block, ...parseTreeKey(key) }
  }
  return null
}

/** The block, also of a note that isn't loaded if something refers to it. Null when it is gone. */
export const knownBlock = (
  { trees, refBlocks }: OutlineState,
  blockId: string,
): Block | ReferencedBlock | null | undefined =>
  findBlock(trees, blockId)?.block ?? refBlocks.get(blockId)

/** The part of an object whose loaded outline holds the block. */
export const partOfBlock = (
  trees: OutlineState["trees"],
  objectId: string,
  blockId: string | null | undefined,
): ObjectPart | null =>
  (blockId && objectParts.find(part => trees.get(treeKey(objectId, part))?.blocks.has(blockId))) ||
  null

/**
 * The fields that a selection sets. They are empty when its pane is gone or one
 * of its ends isn't visible.
 */
export const selectionState = (
  state: Pick<OutlineState, "panes" | "trees">,
  selection: BlockSelection | null,
): Pick<OutlineState, "selection" | "selected" | "selectedList"> => {
  const pane = selection && resolvePane(state, selection.pane)
  if (!pane) return nothingSelected
  const selectedList = selectionRange(pane.tree, selection, pane.scope)
  if (!selectedList.length) return nothingSelected
  return { selection, selected: new Set(selectedList), selectedList }
}

/** The fields that a caret sets. */
export const editingState = (editing: EditingState | null): Partial<OutlineState> =>
  editing ? { editing, ...nothingSelected } : { editing: null }

/** An object id after all merges that it went through; a cycle ends where it closes. */
export const resolveRedirect = (id: string, redirects: ReadonlyMap<string, string>): string => {
  const seen = new Set<string>()
  let current = id
  for (let next = redirects.get(id); next !== undefined; next = redirects.get(current)) {
    seen.add(current)
    if (seen.has(next)) return next
    current = next
  }
  return current
}

/** The object that a link shows. Until the server has heard of a merge, links still name the merged note. */
export const linkedObject = (
  { objects, redirects }: Pick<OutlineState, "objects" | "redirects">,
  id: string,
): ObjectRecord | undefined => objects.get(id) ?? objects.get(resolveRedirect(id, redirects))

/** The place that an address, a tab or a link leads to. */
export interface NamedPlace {
  readonly objectId?: string
  /** Counts more than the object, since the block may have moved to another one. */
  readonly blockId?: string | null
}

/**
 * The note where a place is now, as its note may have been merged into another one. Undefined when the
 * note is gone, or isn't loaded yet.
 */
export const livingNote = (
  {
    objects,
    redirects,
    trees,
    refBlocks,
  }: Pick<OutlineState, "objects" | "redirects" | "trees" | "refBlocks">,
  { objectId, blockId }: NamedPlace,
): string | undefined => {
  // The redirect of a merge can arrive before the object that it leads to. Until then the old id holds.
  const after = (id = "") => [resolveRedirect(id, redirects), id].find(each => objects.has(each))
  let found: string | undefined
  if (blockId) {
    // A note that was merged on another device may still be loaded here, with blocks
    // that are in another note now.
    for (const [key, tree] of trees) {
      if (!tree.blocks.has(blockId)) continue
      const holder = parseTreeKey(key).objectId
      const note = after(holder)
      if (note === holder) return note
      found ??= note
    }
    found ??= after(refBlocks.get(blockId)?.objectId)
  }
  return found ?? after(objectId)
}
