/** Tells the native shell about every change of the page, since it has a back button of its own. */
import { dailyNoteDay, routeDay } from "#core/navigation/notes/journalDays.ts"
import type { Place } from "#core/navigation/routes/createRouter.ts"
import { getRouter, navigateToHref } from "#core/navigation/routes/router.ts"
import { objectIdOfPath } from "#core/navigation/routes/routes.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { postToShell } from "#shared/lib/shellMessages.ts"

/** For the shell a block isn't a page of its own. */
export const notePath = (path: string): string => {
  const objectId = objectIdOfPath(path)
  return objectId ? `/o/${objectId}` : path
}

/**
 * Whether the change has to be reported. Both paths come from `notePath`. A day of the journal and
 * the note of that day count as the same page.
 */
export const routeMessageNeeded = (
  before: string,
  path: string,
  noteDay: string | null,
  today: string,
): boolean => before !== path && (noteDay === null || noteDay !== routeDay(before, null, today))

let isOpening = false
/** The page that the shell itself has opened, which needn't be reported. */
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
