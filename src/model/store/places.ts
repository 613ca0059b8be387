/**
 * Remembers places in texts for later: the caret under a dialog, or that of a paste whose code is still
 * loading. Every change of the text moves them, like the caret itself.
 */
import type { Block } from "../blocks/block.ts"
import { isVisible, visibleBlockIds } from "../blocks/treeReading.ts"
import { contentLength, contentPlainText } from "../content/contentText.ts"
import { offsetAfter, textChange } from "../content/textChange.ts"
import { type CellPlace, cellContentAt, movedCell, tableCellsOf } from "../kinds/table.ts"
import { holdsCaret } from "../ops/blockContent.ts"
import { captureCaret } from "./outlineHooks.ts"
import {
  type CaretSnapshot,
  type EditingState,
  findBlock,
  type OutlineState,
  resolvePane,
} from "./outlineState.ts"
import { outlineStore } from "./outlineStore.ts"

/** A caret whose place is always the present one. */
export interface KeptPlace<Place extends EditingState = EditingState> {
  readonly editing: Place
}

/** Places are followed as long as somebody remembers them, so that nobody has to say when that ends. */
const kept = new Set<WeakRef<{ editing: EditingState }>>()

export const keepPlace = <Place extends EditingState>(editing: Place): KeptPlace<Place> => {
  const own = { editing }
  kept.add(new WeakRef(own))
  return own
}

/** The caret or the selected lines, to be given back later. */
export const keepCaret = (): CaretSnapshot | null => {
  const caret = captureCaret(outlineStore.getState())
  return caret?.editing ? keepPlace(caret.editing) : caret
}

/** A place between two letters. */
export type TextPlace = EditingState & { readonly caret: number }

/** Moves all remembered places. */
export const movePlaces = (move: (place: EditingState) => EditingState): void => {
  for (const reference of kept) {
    const own = reference.deref()
    if (own) own.editing = move(own.editing)
    else kept.delete(reference)
  }
}

const textOf = (block: Block, cell: CellPlace | undefined): string =>
  contentPlainText((cell ? cellContentAt(block, cell) : block.content) ?? [])

/** Moves the places in a text along with what is typed there. */
export const moveOffsets = (
  { id, cell }: Pick<EditingState, "id" | "cell">,
  move: (offset: number) => number,
): void =>
  movePlaces(place => {
    const isThere = place.id === id && String(place.cell) === String(cell)
    const { caret } = place
    return isThere && typeof caret === "number" ? { ...place, caret: move(caret) } : place
  })

/** The place in a line that was replaced as a whole. `side` is that of text inserted right there. */
const placeAfter = (
  place: EditingState,
  before: Block,
  after: Block,
  side: 1 | -1,
): EditingState => {
  const { cell, caret } = place
  const [cells, newCells] = [tableCellsOf(before), tableCellsOf(after)]
  const newCell = cell && cells && newCells ? movedCell(cells, newCells, cell) : cell
  if (typeof caret !== "number") return { ...place, ...(newCell && { cell: newCell }) }
  const change = textChange(textOf(before, cell), textOf(after, newCell))
  return { ...place, ...(newCell && { cell: newCell }), caret: offsetAfter(change, caret, side) }
}

/**
 * After another device has deleted the line, the user writes on above it, as after a key that
 * deletes lines.
 */
const besideDeleted = (
  place: EditingState,
  state: OutlineState,
  previous: OutlineState,
): EditingState => {
  const { pane } = place
  const [before, after] = [resolvePane(previous, pane), resolvePane(state, pane)]
  if (!before || !after) return place
  const { tree, scope } = after
  const takesWords = (id: string) => isVisible(tree, scope, id) && holdsCaret(tree.blocks.get(id)!)
  const lines = visibleBlockIds(before.tree, scope)
  const at = lines.indexOf(place.id)
  // The pane may show another note by now.
  if (at < 0) return place
  const above = lines.slice(0, at).findLast(takesWords)
  const id = above ?? visibleBlockIds(tree, scope).find(takesWords)
  return id ? { pane, id, caret: contentLength(tree.blocks.get(id)!.content) } : place
}

// The editor says itself how typed text moves places.
outlineStore.subscribe((state, previous, source) => {
  if (source === "editor" || state.trees === previous.trees) return
  // If another device inserts text exactly at a place, the place moves behind that text.
  const side = source === "database" ? 1 : -1
  movePlaces(place => {
    const before = findBlock(previous.trees, place.id)?.block
    const after = findBlock(state.trees, place.id)?.block
    if (before && !after && source === "database") return besideDeleted(place, state, previous)
    return before && after && before !== after ? placeAfter(place, before, after, side) : place
  })
})
