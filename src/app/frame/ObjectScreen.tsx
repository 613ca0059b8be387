/**
 * The places of notes: a note, a block to be shown in it, or one to be zoomed into. The router resolves
 * merges and moves, and opens the note; the screen only shows it.
 */
import { useEffect, useLayoutEffect } from "react"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import type { Place, Route } from "#core/navigation/routes/createRouter.ts"
import {
  getRouter,
  navigateToHref,
  useRoute,
  useRouteParams,
} from "#core/navigation/routes/router.ts"
import { mapObjectPath } from "#core/navigation/routes/routes.ts"
import { prepareNote } from "#data/bodies/bodyLoading.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { homeObjectId } from "#data/sync/syncDatabase.ts"
import { leaveCaretOfPage } from "#editor/surface/typeAhead.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  currentObjectId,
  findBlock,
  type OutlineState,
  partOfBlock,
} from "#model/store/outlineState.ts"
import { outlineStore, setPane } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { ObjectPage } from "#objects/page/ObjectPage.tsx"
import { usePaneFocusTracking } from "#objects/page/usePaneFocusTracking.ts"
import { showAroundCaret } from "#outline/commands/leaveZoom.ts"
import { revealBlockInPane } from "#outline/commands/revealBlock.ts"
import { showToast } from "#shared/lib/toasts.ts"

/** The object that holds the block now; a link may name the one that it was moved away from. */
export const blockOwner = async (
  objectId: string,
  blockId: string | null | undefined,
): Promise<string> => {
  if (!blockId) return objectId
  const loaded = findBlock(outlineStore.getState().trees, blockId)
  if (loaded) return loaded.objectId
  const { rows } = await dataStore.getBlocks({ ids: [blockId] })
  const owner = rows.find(({ id }) => id === blockId)?.object_id
  return owner && outlineStore.getState().objects.has(owner) ? owner : objectId
}

// The address

const isReading = ({ saveState }: OutlineState): boolean => saveState === "loading"

/** The note that an address leads to by now; null when there is none. */
const noteOfAddress = (state: OutlineState, objectId: string): string | null => {
  const id = objectId === "main" ? homeObjectId() : currentObjectId(state, objectId)
  return state.objects.has(id) ? id : null
}

/** Whoever has the note before them saw it go; whoever opens an old link would wonder. */
const toJournal = (objectId: string): string => {
  if (getRouter().state.shown?.params.objectId !== objectId) {
    showToast(translate("errors.noteMissing"), { kind: "info", id: "note-missing" })
  }
  return "/journal"
}

const blockOf = ({ params }: Place): string | undefined => params.blockId ?? params.zoomId

const leadsTo = (place: Place): string | null => {
  const { objectId = "" } = place.params
  const state = outlineStore.getState()
  if (isReading(state)) return null
  const block = blockOf(place)
  const holder = block && findBlock(state.trees, block)?.objectId
  const note = holder || noteOfAddress(state, objectId)
  if (note) return note === objectId ? null : mapObjectPath(place.pathname, () => note)
  // The database may know where the block is.
  return block ? null : toJournal(objectId)
}

/** Only when the notes have been read is it known where the address leads. */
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

/** Opens the note, unless the block is in another one by now. */
const openWithBlock = async (place: Place, blockId: string) => {
  const { objectId = "" } = place.params
  const owner = await blockOwner(objectId, blockId)
  if (getRouter().state.location !== place) return undefined
  const isThere = outlineStore.getState().objects.has(owner)
  if (isThere && owner === objectId) return prepareNote(objectId)
  navigateToHref(isThere ? mapObjectPath(place.pathname, () => owner) : toJournal(objectId), true)
  return undefined
}

const prepare = (place: Place) => {
  const state = outlineStore.getState()
  if (isReading(state)) return openWhenRead()
  const block = blockOf(place)
  if (block && !findBlock(state.trees, block)) return openWithBlock(place, block)
  return prepareNote(place.params.objectId ?? "")
}

export const noteRoute = { leadsTo, prepare } satisfies Route

// The screen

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
