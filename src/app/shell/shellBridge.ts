/**
 * Connects the page with a native shell for phones. The shell draws bars, menus and lists itself,
 * asks the page for their content, and is told when that changes.
 */
import { recentVisitsStore } from "#core/navigation/notes/recentVisits.ts"
import { subscribeBodiesLater } from "#data/bodies/laterBodies.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { livePref } from "#data/prefs/preference.ts"
import { saveNow } from "#data/saving/saveNow.ts"
import { onTimeZoneChange, todayString, userTimeZone } from "#model/dates/timeZone.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { watchFormatToolbar } from "#outline/touch/nativeBars.ts"
import { isInPopup } from "#shared/lib/keyOwner.ts"
import { postToShell } from "#shared/lib/shellMessages.ts"
import { callFromShell } from "./calls/callTable.ts"
import { tellRoutes } from "./routeMessages.ts"
import { offlinePreloadIds } from "./shellObjects.ts"
import { logSyncStatus, tellSyncSummary } from "./syncReports.ts"

/** Collects changes, so that typing a title doesn't update the lists with every letter. */
const changeDelayMs = 500

let awaitsChanges = false

const tellChangedSoon = () => {
  if (awaitsChanges) return
  awaitsChanges = true
  setTimeout(() => {
    awaitsChanges = false
    postToShell({ type: "changed" })
  }, changeDelayMs)
}

/** Null while the main pane shows another object than the opened one. */
const shownObject = ({ objectId, panes }: OutlineState): string | null =>
  panes.get("main")?.objectId === objectId ? objectId : null

/** The shell shows its bar above the keyboard only for the text, and not for a dialog over it. */
const tellEditing = () => {
  let told = false
  const tell = () => {
    const on = outlineStore.getState().editing !== null && !isInPopup(document.activeElement)
    if (on !== told) postToShell({ type: "editing", on })
    told = on
  }
  outlineStore.subscribe(tell)
  addEventListener("focusin", tell)
}

const tellNotes = () =>
  outlineStore.subscribe((state, before) => {
    const objectId = shownObject(state)
    if (objectId && objectId !== shownObject(before)) postToShell({ type: "shown", objectId })
    if (state.objects !== before.objects || state.favorites !== before.favorites) tellChangedSoon()
  })

const offlinePreloadRequest = () => {
  const { objects, favorites } = outlineStore.getState()
  const visited = recentVisitsStore.getState().visits.map(({ id }) => id)
  subscribeBodiesLater(offlinePreloadIds(objects, favorites, visited, todayString()))
}

const tellTimeZone = () => postToShell({ type: "timeZone", zone: userTimeZone() })

export const installShellBridge = (): void => {
  Object.assign(globalThis, { morviShell: { saveNow, call: callFromShell } })
  tellRoutes()
  watchFormatToolbar(state => postToShell({ type: "format", state }))
  tellEditing()
  tellNotes()
  logSyncStatus()
  void tellSyncSummary()
  offlinePreloadRequest()
  postToShell({ type: "ready" })

  const readingMode = livePref(readingModePref)
  const tellReadingMode = () =>
    postToShell({ type: "readingMode", on: readingMode.getState().value })
  tellReadingMode()
  readingMode.subscribe(tellReadingMode)

  const objectId = shownObject(outlineStore.getState())
  if (objectId) postToShell({ type: "shown", objectId })

  tellTimeZone()
  onTimeZoneChange(() => {
    tellTimeZone()
    postToShell({ type: "changed" })
  })
}
