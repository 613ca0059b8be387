import { useEffect, useLayoutEffect } from "react"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import {
  getRouter,
  navigateToHref,
  useRoute,
  useRouteParams,
} from "#core/navigation/routes/router.ts"
import { leaveCaretOfPage } from "#editor/surface/typeAhead.ts"
import { partOfBlock } from "#model/store/outlineState.ts"
import { setPane } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { ObjectPage } from "#objects/page/ObjectPage.tsx"
import { usePaneFocusTracking } from "#objects/page/usePaneFocusTracking.ts"
import { revealBlockInPane } from "#outline/commands/revealBlock.ts"
import { showAroundCaret } from "#outline/state/paneAroundCaret.ts"
import { noteOfAddress } from "./noteRoute.ts"

interface NoteParams {
  readonly objectId: string
  /** To be shown … */
  readonly blockId?: string
  /** … or to be zoomed into. */
  readonly zoomId?: string
}

/**
 * The note of the address, which the router has put into the main pane. It stays, frozen, while the
 * next one is loaded: taking it away first would lose the caret and flash.
 */
export const ObjectScreen = () => {
  const { objectId, blockId, zoomId } = useRouteParams<NoteParams>()
  const place = useRoute(({ shown }) => shown)
  const isLeft = useRoute(({ location, shown }) => location !== shown)
  // It may be merged into another, or deleted, while it is shown.
  const leadsElsewhere = useOutlineStore(state => noteOfAddress(state, objectId) !== objectId)
  const isReady = useOutlineStore(
    ({ objectId: current, panes, trees }) =>
      current === objectId && panes.get("main")?.objectId === objectId && trees.has(objectId),
  )
  const zoomPart = useOutlineStore(({ trees }) => partOfBlock(trees, objectId, zoomId))

  useEffect(() => {
    if (leadsElsewhere) void getRouter().load()
  }, [leadsElsewhere])

  useEffect(() => leaveCaretOfPage, [objectId])

  // Before the browser paints: later the note would show whole for a moment, and scroll positions
  // would be saved for the wrong part of it.
  useLayoutEffect(() => {
    if (!isReady) return
    const show = zoomId && !zoomPart ? showAroundCaret : setPane
    show("main", {
      objectId,
      scope: zoomPart && zoomId ? zoomId : null,
      ...(zoomPart && zoomPart !== "notes" && { part: zoomPart }),
    })
    if (zoomId && !zoomPart) navigateToHref(objectPath(objectId), true)
  }, [isReady, objectId, zoomId, zoomPart])

  // A link to the same block shows it again.
  useLayoutEffect(() => {
    if (isReady && blockId) revealBlockInPane(blockId, "main")
  }, [isReady, blockId, place])

  const tracking = usePaneFocusTracking(objectId, isReady, "main")
  return (
    <div {...tracking} inert={isLeft} data-stale={isLeft ? "" : undefined}>
      <ObjectPage pane="main" objectId={objectId} zoom={zoomPart && zoomId ? zoomId : null} />
    </div>
  )
}
