/** Brings a block into view, even if it is in a closed part, a tab or a folded block. */
import { flushSync } from "react-dom"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import {
  basePaneKey,
  findBlock,
  partOfBlock,
  partPaneKey,
  resolvePane,
  tabPaneKey,
} from "#model/store/outlineState.ts"
import { dispatch, outlineStore, setPane, setSelection } from "#model/store/outlineStore.ts"
import { drawRow } from "../pane/drawnRows.ts"
import { rowElement } from "../selection/rowElements.ts"
import { setActiveTab } from "../state/activeTabs.ts"
import { openPartDrawer } from "../state/partDrawers.ts"
import { whenPaneShows } from "./partPanes.ts"

const { getState } = outlineStore

/**
 * The pane in which to show the block. Opens the drawer of its part; `ready` is false until the
 * drawer has been drawn.
 */
const paneForBlock = (pane: string, blockId: string): { pane: string; ready: boolean } => {
  const base = basePaneKey(pane)
  const { panes, trees } = getState()
  const shown = panes.get(base)
  const found = findBlock(trees, blockId)
  // A block that is unknown or belongs to another note leaves the pane as given. revealIn then
  // stops if that pane's tree lacks the block.
  if (!shown || !found || found.objectId !== shown.objectId) return { pane, ready: true }
  const { objectId, part } = found
  const zoomedPart =
    shown.scope && (shown.part ?? partOfBlock(trees, objectId, shown.scope) ?? "notes")
  // A zoom is left only if it is in another part than the block. With a zoom into b of the notes,
  // a block of the reference part brings the whole note back.
  if (zoomedPart && zoomedPart !== part) setPane(base, { objectId, scope: null })
  if (zoomedPart === part || part === "notes") return { pane: base, ready: true }
  const partPane = partPaneKey(base, part)
  const ready = panes.get(partPane)?.objectId === objectId
  if (!ready) openPartDrawer(base, objectId, part)
  return { pane: partPane, ready }
}

export const revealBlockInPane = (blockId: string, pane = "main"): void => {
  const target = paneForBlock(pane, blockId)
  const objectId = getState().panes.get(basePaneKey(pane))?.objectId
  const reveal = () => revealIn(target.pane, blockId)
  // The wait has the default limit of whenPaneShows, six frames; after that nothing is revealed
  // and no error is raised.
  if (target.ready) reveal()
  else if (objectId) whenPaneShows(target.pane, objectId, reveal)
}

const revealIn = (pane: string, blockId: string): void => {
  const place = resolvePane(getState(), pane)
  if (!place?.tree.blocks.has(blockId)) return
  const { blocks } = place.tree
  const path: string[] = []
  // Climbs from the block to the root and puts each parent in front, so the path runs from the
  // outside in: tabs, two, branch, x. Nested tabs need this order, as each pane key is built from
  // the one around it.
  for (let id: string | null | undefined = blockId; id; id = blocks.get(id)?.parentId) {
    path.unshift(id)
  }
  let shownId = blockId
  let shownPane = pane
  for (const id of path) {
    const block = blocks.get(id)
    if (block?.kind !== "tab" || !block.parentId) continue
    setActiveTab(block.parentId, id)
    // A tab has no row, so the block with the tabs is shown.
    if (id === blockId) shownId = block.parentId
    else shownPane = tabPaneKey(shownPane, block.parentId)
  }
  // Stops before the shown block, whose own fold state stays. The action is a toggle, so the test
  // for collapsed is needed: an open ancestor would be closed by it.
  for (const id of path.slice(0, path.indexOf(shownId))) {
    const block = blocks.get(id)
    if (block?.collapsed && !kindHolds(block.kind, "blocks")) {
      dispatch({ type: "toggleCollapse", id }, undefined, pane)
    }
  }
  const select = () => setSelection({ anchor: shownId, head: shownId }, shownPane)
  if (shownPane === pane) select()
  requestAnimationFrame(() => {
    // The pane of a tab may appear only after the switch above has been drawn, so its selection
    // waits a frame and is skipped if the pane is still absent.
    if (shownPane !== pane && getState().panes.has(shownPane)) select()
    // Flushed at once, since the next line looks for the row in the document.
    flushSync(() => drawRow(shownPane, shownId))
    rowElement(shownPane, shownId)?.scrollIntoView({ block: "center" })
  })
}
