/** The note that the user is looking at. */
import { todayString } from "#model/dates/timeZone.ts"
import { useToday } from "#model/dates/useToday.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { inAppShell } from "#shared/lib/platform.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { getRouter, useRoute } from "../routes/router.ts"
import { isObjectPath, objectIdOfPath } from "../routes/routes.ts"
import { focusedSide } from "../tabs/focusSide.ts"
import { activePanelTab, panelStore } from "../tabs/panel.ts"
import type { Side } from "../tabs/tabList.ts"
import { dailyNoteDay, journalNotes, routeDay } from "./journalDays.ts"

const journalNoteId = (path: string, state: OutlineState): string | null => {
  const day = routeDay(path, null, todayString())
  return (day && journalNotes(state).get(day)) || null
}

const panelNoteId = (): string | null => {
  const panel = panelStore.getState()
  return (panel.open && activePanelTab(panel)?.objectId) || null
}

export const mainNoteId = (): string | null => {
  const path = getRouter().state.location.pathname
  const state = outlineStore.getState()
  return isObjectPath(path) ? state.objectId : journalNoteId(path, state)
}

const currentNoteId = (side: Side): string | null =>
  side === "panel" ? (panelNoteId() ?? mainNoteId()) : (mainNoteId() ?? panelNoteId())

/** The note on which commands for "this note" act. */
export const currentNote = (side: Side = focusedSide()): ObjectRecord | null => {
  const id = currentNoteId(side)
  const object = id ? outlineStore.getState().objects.get(id) : undefined
  return object && isLive(object) ? object : null
}

interface PanelNoteTarget {
  /** Whether the panel can be shown. Mobile shells have no room for it on a phone. */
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
    const day = objectId && dailyNoteDay(objects.get(objectId))
    // On a new day, the journal may still hold the note of the day before.
    return day && day === routeDay(path, null, currentDay) ? objectId : null
  })
  return { visible: !isPhone || !inAppShell(), path, id: objectIdOfPath(path) ?? journalId }
}
