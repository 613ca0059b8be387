/**
 * The addresses of notes: a note, a block to be shown in it, or one to be zoomed into. The router
 * resolves merges and moves, and opens the note; the screen only shows it.
 */

import type { Place, Route } from "#core/navigation/routes/createRouter.ts"
import { getRouter, navigateToHref } from "#core/navigation/routes/router.ts"
import { mapObjectPath } from "#core/navigation/routes/routes.ts"
import { prepareNote } from "#data/notes/bodyLoading.ts"
import { homeObjectId } from "#data/sync/currentSpace.ts"
import { translate } from "#model/i18n/translate.ts"
import { currentObjectId, findBlock, type OutlineState } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { blockOwner } from "./blockOwner.ts"

const isReading = ({ saveState }: OutlineState): boolean => saveState === "loading"

/** The note that an address leads to by now; null when there is none. */
export const noteOfAddress = (state: OutlineState, objectId: string): string | null => {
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
