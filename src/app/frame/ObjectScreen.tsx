/**
 * The screen for a note, also with a block to show or to zoom into. The router resolves merged and
 * moved notes and loads the note; the screen only shows it.
 */
import { useEffect, useLayoutEffect, useRef } from "react"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import type { Place, Route } from "#core/navigation/routes/createRouter.ts"
import {
  getRouter,
  navigateToHref,
  useRoute,
  useRouteParams,
} from "#core/navigation/routes/router.ts"
import { mapObjectPath } from "#core/navigation/routes/routes.ts"
import { loadingMarks, prepareNote, rereadMarks } from "#data/bodies/bodyLoading.ts"
import { findLivingNote, longestSearchMs } from "#data/store/refBlocks.ts"
import { homeObjectId } from "#data/sync/syncDatabase.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  livingNote,
  type NamedPlace,
  type OutlineState,
  partOfBlock,
} from "#model/store/outlineState.ts"
import { outlineStore, setPane } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { ObjectPage } from "#objects/page/ObjectPage.tsx"
import { usePaneFocusTracking } from "#objects/page/usePaneFocusTracking.ts"
import { revealBlockInPane } from "#outline/commands/revealBlock.ts"
import { endsWithin } from "#shared/lib/pause.ts"
import { showToast } from "#shared/lib/toasts.ts"

// Resolving the address

const isReading = ({ saveState }: OutlineState): boolean => saveState === "loading"

/**
 * A user who saw the note disappear needs no message, while someone who followed an old link does.
 */
const toJournal = (objectId: string): string => {
  if (getRouter().state.shown?.params.objectId !== objectId) {
    showToast(translate("errors.noteMissing"), { kind: "info", id: "note-missing" })
  }
  return "/journal"
}

const placeNamedBy = ({ objectId = "", blockId, zoomId }: Place["params"]): NamedPlace => ({
  objectId: objectId === "main" ? homeObjectId() : objectId,
  blockId: blockId ?? zoomId,
})

const leadsTo = ({ params, pathname }: Place): string | null => {
  const { objectId = "" } = params
  const state = outlineStore.getState()
  if (isReading(state)) return null
  const named = placeNamedBy(params)
  const note = livingNote(state, named)
  if (note) return note === objectId ? null : mapObjectPath(pathname, () => note)
  // The block may be in the database without being loaded.
  return named.blockId ? null : toJournal(objectId)
}

/** Resolves when all notes are read, as only then the address can be resolved. */
const openWhenRead = (): Promise<undefined> =>
  new Promise(resolve =>
    onceState(
      outlineStore,
      state => !isReading(state),
      () => {
        void getRouter().load()
        resolve(undefined)
      },
    ),
  )

/**
 * Loads the note, or leads to another one if the block is there now. On a dead line the search for the
 * block takes half a minute, so it goes on while the note shows.
 */
const openWithBlock = async (place: Place) => {
  const { objectId = "" } = place.params
  const isWanted = () => getRouter().state.location === place
  const leadOn = (note: string | undefined) => {
    if (note === objectId || !isWanted()) return
    navigateToHref(note ? mapObjectPath(place.pathname, () => note) : toJournal(objectId), true)
  }
  const search = findLivingNote(placeNamedBy(place.params))
  const isFound = await endsWithin(search, longestSearchMs)
  const isThere = livingNote(outlineStore.getState(), { objectId }) === objectId
  const note = isFound || !isThere ? await search : objectId
  if (!isWanted()) return undefined
  if (note !== objectId) {
    leadOn(note)
    return undefined
  }
  if (!isFound) search.then(leadOn, () => {})
  return prepareNote(objectId)
}

const prepare = (place: Place) => {
  const state = outlineStore.getState()
  if (isReading(state)) return openWhenRead()
  const { objectId = "" } = place.params
  const { blockId } = placeNamedBy(place.params)
  const isKnown = !blockId || livingNote(state, { blockId }) === objectId
  return isKnown ? prepareNote(objectId) : openWithBlock(place)
}

export const noteRoute = { leadsTo, prepare } satisfies Route

// The screen

/**
 * When another device merges the note, its lines can be gone for this long before the news arrives of where
 * they are now. Until then the address still names the line that it zooms into.
 */
const longestMergeNewsMs = 2000

interface NoteParams {
  readonly objectId: string
  /** The block to show … */
  readonly blockId?: string
  /** … or the block to zoom into. */
  readonly zoomId?: string
}

/** Shows the note of the address, which the router has loaded into the main pane. */
export const ObjectScreen = () => {
  const { objectId, blockId, zoomId } = useRouteParams<NoteParams>()
  const place = useRoute(({ shown }) => shown)
  // The shown note may be merged into another one, or deleted.
  const leadsElsewhere = useOutlineStore(state => livingNote(state, { objectId }) !== objectId)
  const isReady = useOutlineStore(
    ({ objectId: current, panes, trees }) =>
      current === objectId && panes.get("main")?.objectId === objectId && trees.has(objectId),
  )
  const zoomPart = useOutlineStore(({ trees }) => partOfBlock(trees, objectId, zoomId))
  const isBlockHere = useOutlineStore(({ trees }) => partOfBlock(trees, objectId, blockId) !== null)
  const isLoading = useStateStore(loadingMarks, ({ ids }) => ids.has(objectId))
  const isAwaited = useStateStore(rereadMarks, ({ ids }) => ids.has(objectId))
  const isOnItsWay = isLoading || isAwaited

  useEffect(() => {
    if (leadsElsewhere) void getRouter().load()
  }, [leadsElsewhere])

  // Zooms before the page is painted. Otherwise the whole note would be visible for a moment, and
  // scroll positions would be saved for the wrong part.
  useLayoutEffect(() => {
    if (!isReady) return
    setPane("main", {
      objectId,
      scope: zoomPart && zoomId ? zoomId : null,
      ...(zoomPart && zoomPart !== "notes" && { part: zoomPart }),
    })
  }, [isReady, objectId, zoomId, zoomPart])

  const isZoomLost = isReady && zoomId !== undefined && !zoomPart && !isOnItsWay
  useEffect(() => {
    if (!isZoomLost) return
    const leave = () => {
      const { location, shown } = getRouter().state
      // Otherwise the other note is on its way.
      if (location === shown) navigateToHref(objectPath(objectId), true)
    }
    const timer = setTimeout(leave, longestMergeNewsMs)
    return () => clearTimeout(timer)
  }, [isZoomLost, objectId])

  const lastRevealed = useRef<Place | null>(null)
  // `place` is listed, so that following the same link again shows the block again.
  useLayoutEffect(() => {
    if (!isReady || !blockId) return
    // If the block comes after its note, the user may be writing already.
    const isLate = lastRevealed.current === place
    lastRevealed.current = place
    if (!isLate || !outlineStore.getState().editing) revealBlockInPane(blockId, "main")
  }, [isReady, isBlockHere, blockId, place])

  const tracking = usePaneFocusTracking(objectId, isReady, "main")
  return (
    <div {...tracking}>
      <ObjectPage pane="main" objectId={objectId} zoom={zoomPart && zoomId ? zoomId : null} />
    </div>
  )
}
