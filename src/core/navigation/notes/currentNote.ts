/** Which note the user is looking at. */
import { todayString } from "#model/dates/timeZone.ts"
import { useToday } from "#model/dates/useToday.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { inAppShell } from "#shared/lib/platform.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { getRouter } from "../routes/router.ts"
import { isObjectPath, objectIdOfPath } from "../routes/routes.ts"
import { useRoute } from "../routes/useRoute.ts"
import { focusedSide, type Side } from "../tabs/focusSide.ts"
import { activePanelTab, panelStore } from "../tabs/panel.ts"
import { dayOfNote, journalNotes, routeDay } from "./journalDays.ts"

const currentNoteId = (view: {
  readonly side: Side
  readonly path: string
  readonly mainId: string | null
  readonly panelId: string | null
  /** The daily note of the journal day in the main area. */
  readonly journalId: string | null
}): string | null => {
  if (view.side === "panel" && view.panelId) return view.panelId
  if (isObjectPath(view.path) && view.mainId) return view.mainId
  return view.journalId ?? view.panelId
}

const currentPath = (): string => getRouter().state.location.pathname

const journalNoteId = (path: string, state: OutlineState): string | null => {
  const day = routeDay(path, null, todayString())
  return (day && journalNotes(state).get(day)) || null
}

const panelNoteId = (): string | null => {
  const panel = panelStore.getState()
  return (panel.open && activePanelTab(panel)?.objectId) || null
}

export const mainNoteId = (): string | null => {
  const path = currentPath()
  const state = outlineStore.getState()
  return isObjectPath(path) ? state.objectId : journalNoteId(path, state)
}

/** What commands on "this note" act on. */
export const currentNote = (side: Side = focusedSide()): ObjectRecord | null => {
  const path = currentPath()
  const mainId = mainNoteId()
  const isObject = isObjectPath(path)
  const id = currentNoteId({
    side,
    path,
    mainId: isObject ? mainId : null,
    panelId: panelNoteId(),
    journalId: isObject ? null : mainId,
  })
  const object = id ? outlineStore.getState().objects.get(id) : undefined
  return object && isLive(object) ? object : null
}

interface PanelNoteTarget {
  /** Mobile shells have no room for the panel on a phone. */
  readonly visible: boolean
  readonly path: string
  readonly id: string | null
}

/** The note of the main area that the panel's tree, graph and related notes follow. */
export const usePanelNoteTarget = (): PanelNoteTarget => {
  const path = useRoute(({ location }) => location.pathname)
  const isPhone = useIsPhoneWidth()
  const currentDay = useToday()
  const journalId = useOutlineStore(({ objectId, objects }) => {
    const day = objectId && dayOfNote(objects.get(objectId))
    // A new day's page may still hold the note of the day before.
    return day && day === routeDay(path, null, currentDay) ? objectId : null
  })
  return { visible: !isPhone || !inAppShell(), path, id: objectIdOfPath(path) ?? journalId }
}
