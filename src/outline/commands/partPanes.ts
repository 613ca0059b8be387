/** Writing in a part of a note that may not be loaded, begun or shown yet. */
import { zoomPane } from "#core/navigation/router.ts"
import { loadPart } from "#data/notes/bodyLoading.ts"
import { type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { treeHasContent } from "#model/blocks/bodyContent.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { partPaneKey } from "#model/store/outlineState.ts"
import { moveBlocksToPart, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { rowElement } from "../selection/rowElements.ts"
import { markPartStarted, openPartDrawer } from "../state/partDrawers.ts"
import { leaveZoomForCaret } from "./leaveZoom.ts"

const { getState } = outlineStore

const shows = (pane: string, objectId: string): boolean =>
  getState().panes.get(pane)?.objectId === objectId

/** Runs the action once the pane shows the object, or never when that takes too long. */
export const whenPaneShows = (
  pane: string,
  objectId: string,
  action: () => void,
  frames = 6,
): void => {
  if (shows(pane, objectId)) action()
  else if (frames > 0) {
    requestAnimationFrame(() => whenPaneShows(pane, objectId, action, frames - 1))
  }
}

/** The pane that shows the part below the given one, or null when the note has gone from there. */
const ensurePartPane = async (
  pane: string,
  objectId: string,
  part: ObjectPart,
): Promise<string | null> => {
  if (part === "notes") return pane
  await loadPart(objectId, part)
  const tree = getState().trees.get(treeKey(objectId, part))
  if (!tree || !shows(pane, objectId)) return null
  if (!treeHasContent(tree)) markPartStarted(pane, objectId, part)
  openPartDrawer(pane, objectId, part)
  return partPaneKey(pane, part)
}

export const openPartAndEdit = async (
  pane: string,
  objectId: string,
  part: ObjectPart,
): Promise<void> => {
  try {
    const isZoomed = Boolean(getState().panes.get(pane)?.scope)
    if (isZoomed && part !== "notes") zoomPane(pane, null)
    const partPane = await ensurePartPane(pane, objectId, part)
    if (!partPane) return
    whenPaneShows(partPane, objectId, () => {
      const tree = getState().trees.get(treeKey(objectId, part))
      const first = tree && childrenOf(tree, null)[0]
      if (!first) return
      const editing = { id: first, caret: "end", pane: partPane } as const
      if (isZoomed && part === "notes") leaveZoomForCaret(pane, { editing })
      else setEditing(editing)
      requestAnimationFrame(() => rowElement(partPane, first)?.scrollIntoView({ block: "center" }))
    })
  } catch (error) {
    console.error("[parts] open", error)
  }
}

/** True when the blocks have moved to the end of the other part. */
export const moveSelectionToPart = async (
  pane: string,
  ids: readonly string[],
  part: ObjectPart,
): Promise<boolean> => {
  const before = getState().panes.get(pane)
  if (!before) return false
  try {
    await loadPart(before.objectId, part)
    const now = getState().panes.get(pane)
    if (now?.objectId !== before.objectId || now.part !== before.part) return false
    return moveBlocksToPart(pane, ids, part)
  } catch (error) {
    console.error("[parts] move", error)
    return false
  }
}
