/** The shell draws a way back of its own, and has to hear of every place that the user goes to. */
import { dailyNoteDay, routeDay } from "#core/navigation/notes/journalDays.ts"
import type { Place } from "#core/navigation/routes/createRouter.ts"
import { getRouter, navigateToHref } from "#core/navigation/routes/router.ts"
import { objectIdOfPath } from "#core/navigation/routes/routes.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { postToShell } from "#shared/lib/shellMessages.ts"

/** A block of a note is no place of its own. */
export const notePath = (path: string): string => {
  const objectId = objectIdOfPath(path)
  return objectId ? `/o/${objectId}` : path
}

/** Both paths as `notePath` answers them. A day of the journal and its note are one place. */
export const routeMessageNeeded = (
  before: string,
  path: string,
  noteDay: string | null,
  today: string,
): boolean => before !== path && (noteDay === null || noteDay !== routeDay(before, null, today))

let isOpening = false
/** Where the shell itself has led; it needs no word of that. */
let ownPlace: Place | null = null

export const shellOpenRoute = (href: string): void => {
  const { pathname, query } = getRouter().state.location
  if (!href.startsWith("/") || href === pathname + query) return
  isOpening = true
  try {
    navigateToHref(href)
  } finally {
    isOpening = false
  }
}

export const tellRoutes = (): void => {
  const { store } = getRouter()
  let told = notePath(store.getState().location.pathname)
  store.subscribe(({ location, shown }, previous) => {
    if (isOpening && location !== previous.location) ownPlace = location
    if (!shown || shown === previous.shown) return
    const path = notePath(shown.pathname)
    const day = dailyNoteDay(outlineStore.getState().objects.get(objectIdOfPath(path) ?? ""))
    const isNews = routeMessageNeeded(told, path, day, todayString())
    told = path
    if (isNews && shown !== ownPlace) postToShell({ type: "route", route: shown.pathname })
  })
}
