import { useEffect, useLayoutEffect, useState } from "react"
import { objectPath, zoomPath } from "#core/navigation/links/linkForms.ts"
import { currentObjectId } from "#core/navigation/notes/currentObjectId.ts"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import { useRoute, useRouteParams } from "#core/navigation/routes/useRoute.ts"
import { openNote } from "#data/notes/bodyLoading.ts"
import { homeObjectId } from "#data/sync/currentSpace.ts"
import { leaveExpectedCaret } from "#editor/surface/typeAhead.ts"
import { partOfBlock } from "#model/store/outlineState.ts"
import { outlineStore, setPane } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { ObjectPage } from "#objects/page/ObjectPage.tsx"
import { usePaneFocusTracking } from "#objects/page/usePaneFocusTracking.ts"
import { revealBlockInPane } from "#outline/commands/revealBlock.ts"
import { showAroundCaret } from "#outline/state/paneAroundCaret.ts"
import { blockOwner } from "./blockOwner.ts"

interface ObjectRouteParams {
  readonly objectId: string
  /** To be shown … */
  readonly blockId?: string
  /** … or to be zoomed into. */
  readonly zoomId?: string
}

const replaceObject = (objectId: string, { blockId, zoomId }: ObjectRouteParams): void =>
  navigateToHref(zoomId ? zoomPath(objectId, zoomId) : objectPath(objectId, blockId), true)

const leaveForJournal = (): void => navigateToHref("/journal", true)

/** Opens the note of the address, by way of the one that it was merged into or the block moved to. */
const openRoute = async (route: ObjectRouteParams, isWanted: () => boolean): Promise<void> => {
  const { objectId, blockId, zoomId } = route
  const owner = await blockOwner(objectId, blockId ?? zoomId)
  if (!isWanted()) return
  if (owner !== objectId) replaceObject(owner, route)
  else if (!outlineStore.getState().objects.has(objectId)) leaveForJournal()
  else await openNote(objectId, isWanted)
}

/**
 * The note of the address in the main pane. The note before it stays, frozen, until this one is
 * loaded: taking it away first would lose the caret and flash.
 */
export const ObjectScreen = () => {
  const { objectId, blockId, zoomId } = useRouteParams<ObjectRouteParams>()
  const key = [objectId, blockId, zoomId].join(":")
  const place = useRoute(({ shown }) => shown)
  const [prepared, setPrepared] = useState("")
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  const target = useOutlineStore(state =>
    objectId === "main" ? homeObjectId() : currentObjectId(state, objectId),
  )
  const isThere = useOutlineStore(({ objects }) => objects.has(objectId))
  const current = useOutlineStore(state => state.objectId)
  const paneObject = useOutlineStore(({ panes }) => panes.get("main")?.objectId)
  const paneScope = useOutlineStore(({ panes }) => panes.get("main")?.scope ?? null)
  const zoomPart = useOutlineStore(({ trees }) => partOfBlock(trees, objectId, zoomId))

  useEffect(() => {
    if (isLoading) return
    const route = {
      objectId,
      ...(blockId !== undefined && { blockId }),
      ...(zoomId !== undefined && { zoomId }),
    }
    if (target !== objectId) {
      replaceObject(target, route)
      return
    }
    if (!isThere && !blockId && !zoomId) {
      leaveForJournal()
      return
    }
    let isWanted = true
    openRoute(route, () => isWanted).then(
      () => {
        if (isWanted) setPrepared(key)
      },
      error => console.error(error),
    )
    return () => {
      isWanted = false
    }
  }, [isLoading, target, isThere, objectId, blockId, zoomId, key])

  const isReady = current === objectId && paneObject === objectId && prepared === key

  useEffect(() => leaveExpectedCaret, [objectId])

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
  if (isLoading || !current) return null
  const isStale = current !== objectId
  const shownZoom = isStale ? paneScope : zoomPart && zoomId ? zoomId : null
  return (
    <div {...tracking} inert={isStale} data-stale={isStale ? "" : undefined}>
      <ObjectPage pane="main" objectId={current} zoom={shownZoom} />
    </div>
  )
}
