/** Writing in another part of a note, which may not be loaded, begun or shown yet. */
import { flushSync } from "react-dom"
import { zoomPane } from "#core/navigation/routes/router.ts"
import { loadPart } from "#data/bodies/bodyLoading.ts"
import { expectCaret } from "#editor/nextWord/comingCaret.ts"
import { existingNote } from "#editor/nextWord/typedText.ts"
import { type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { treeHasContent } from "#model/blocks/treeReading.ts"
import { firstLineOf } from "#model/ops/blockContent.ts"
import { partPaneKey } from "#model/store/outlineState.ts"
import {
  moveBlocksToPart,
  outlineStore,
  resumeWriting,
  setEditing,
} from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"
import { scrollParentOf } from "#shared/lib/scrollParent.ts"
import { drawRow } from "../pane/drawnRows.ts"
import { rowElement } from "../selection/rowElements.ts"
import { markPartStarted, openPartDrawer } from "../state/partDrawers.ts"
import { leaveZoomForCaret } from "./leaveZoom.ts"
import { caretAfterDeletion } from "./undoNotice.ts"

const { getState } = outlineStore

const shows = (pane: string, objectId: string): boolean =>
  getState().panes.get(pane)?.objectId === objectId

/**
 * Runs `action` once the pane shows the object, or `giveUp` if that takes more than the given
 * number of frames.
 */
export const whenPaneShows = (
  pane: string,
  objectId: string,
  action: () => void,
  giveUp: () => void = () => {},
  frames = 6,
): void => {
  if (shows(pane, objectId)) action()
  else if (frames > 0) {
    requestAnimationFrame(() => whenPaneShows(pane, objectId, action, giveUp, frames - 1))
  } else giveUp()
}

const isInSight = (row: Element): boolean => {
  const page = scrollParentOf(row)?.getBoundingClientRect()
  const { top } = row.getBoundingClientRect()
  // A line near the lower edge is hard to write on and may be covered by the toolbar.
  return !page || (top >= page.top && top < page.top + page.height * 0.8)
}

/** Opens the part and returns its pane; null when the pane no longer shows the note. */
const ensurePartPane = async (
  pane: string,
  objectId: string,
  part: ObjectPart,
): Promise<string | null> => {
  if (part === "notes") return pane
  const key = treeKey(objectId, part)
  // A loaded part need not wait behind notes that are being read.
  if (!getState().trees.has(key)) await loadPart(objectId, part)
  const tree = getState().trees.get(key)
  if (!tree || !shows(pane, objectId)) return null
  if (!treeHasContent(tree)) markPartStarted(pane, objectId, part)
  openPartDrawer(pane, objectId, part)
  return partPaneKey(pane, part)
}

/**
 * Must be called within the event, since all keys from then on are text for the part.
 */
export const openPartAndEdit = async (
  pane: string,
  objectId: string,
  part: ObjectPart,
): Promise<void> => {
  const { leave: giveUpCaret, isLast } = expectCaret(existingNote(objectId, part))
  try {
    const isZoomed = Boolean(getState().panes.get(pane)?.scope)
    if (isZoomed && part !== "notes") zoomPane(pane, null)
    const partPane = await ensurePartPane(pane, objectId, part)
    if (!partPane) return giveUpCaret()
    const edit = () => {
      const tree = getState().trees.get(treeKey(objectId, part))
      const first = tree && firstLineOf(tree)
      if (!first || !isLast()) return giveUpCaret()
      const editing = { id: first, caret: "end", pane: partPane } as const
      if (isZoomed && part === "notes") leaveZoomForCaret(pane, { editing })
      else setEditing(editing)
      requestAnimationFrame(() => {
        flushSync(() => drawRow(partPane, first))
        const row = rowElement(partPane, first)
        // A visible row must not move.
        if (row && !isInSight(row)) row.scrollIntoView({ block: "center" })
      })
    }
    whenPaneShows(partPane, objectId, edit, giveUpCaret)
  } catch (error) {
    giveUpCaret()
    console.error("[parts] open", error)
  }
}

/** Moves the blocks to the end of the other part. True when that was possible. */
export const moveSelectionToPart = async (
  pane: string,
  ids: readonly string[],
  part: ObjectPart,
): Promise<boolean> => {
  const before = getState().panes.get(pane)
  if (!before) return false
  const { objectId } = before
  const move = () => {
    const now = getState().panes.get(pane)
    if (now?.objectId !== objectId || now.part !== before.part) return false
    return moveBlocksToPart(pane, ids, part, caretAfterDeletion)
  }
  if (getState().trees.has(treeKey(objectId, part))) return move()
  // Keys that are typed meanwhile are kept for the line in which the user goes on.
  const caret = keepCaret()
  const coming = caret?.editing && expectCaret(existingNote(objectId))
  await loadPart(objectId, part).catch(error => console.error("[parts] move", error))
  resumeWriting(caret)
  const isMoved = move()
  if (!getState().editing) coming?.leave()
  return isMoved
}
