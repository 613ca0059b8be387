/*
 * Listens to the router's store and emits a usage event when the shown path changes, if the path
 * has one. The date is read at each change, so a page left open past midnight still compares with
 * the right day.
 */
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import type { Router } from "#core/navigation/routes/createRouter.ts"
import { routeUsageEvent } from "#core/navigation/routes/routes.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

const dailyNoteDate = (objectId: string): string | null =>
  dailyNoteDay(outlineStore.getState().objects.get(objectId))

let watching = false

/** Tells the guides which places the user visits. */
export const watchRouteEvents = (router: Router): void => {
  if (watching) return
  watching = true
  router.store.subscribe(({ shown }, previous) => {
    // The first place shown has no predecessor and passes; a change that keeps the pathname
    // doesn't.
    if (!shown || shown.pathname === previous.shown?.pathname) return
    const event = routeUsageEvent(shown.pathname, todayString(), dailyNoteDate)
    if (event) emitEvent(event.name, event.payload)
  })
}
