/*
 * Answers a native shell with the account, the review figures and the result of a sign-out, and
 * carries out its requests for messages, theme and reading mode. The reading functions take the
 * objects from `outlineStore` afresh at each call and keep nothing between calls. Arguments pass
 * through `textArgument` or a strict comparison, so a missing or wrongly typed one turns into an
 * empty text or false instead of an error.
 */
import { setColorMode } from "#core/navigation/theme/themeStore.ts"
import { currentAccount } from "#data/account/account.ts"
import { setPref } from "#data/prefs/preference.ts"
import { readingModePref } from "#data/prefs/readingMode.ts"
import { todayString, userTimeZone } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { appShellKind } from "#shared/lib/platform.ts"
import { normalizeColorMode } from "#shared/lib/theme/themes.ts"
import { showToast } from "#shared/lib/toasts.ts"
import {
  reviewDayCounts,
  reviewLevels,
  reviewSummary,
  reviewTargets,
} from "#tasks/review/reviewStats.ts"
import { pendingCount, type SignOutResult, signOutAndReload } from "../../session/signOut.ts"
import { listedNotes } from "../records/listedNotes.ts"
import { type CallArguments, textArgument } from "./callArguments.ts"

const allObjects = () => outlineStore.getState().objects

export const account = () => ({
  me: currentAccount()?.user ?? null,
  count: listedNotes(allObjects().values()).length,
})

// The daily review

export const reviewOfToday = () => {
  // Taken once, so that the summary and the returned date can't fall on two sides of midnight.
  const date = todayString()
  return { date, goal: reviewTargets, ...reviewSummary(reviewDayCounts(allObjects()), date) }
}

export const heatForWidget = () => {
  const date = todayString()
  const levels = reviewLevels(reviewDayCounts(allObjects()), date)
  return { date, ...levels, timeZone: userTimeZone() }
}

// Settings and messages

/** A toast that fills the screen would hide what it is about. */
const noticeLimit = 300

export const showNotice = ({ text }: CallArguments): void => {
  const notice = textArgument(text)
  if (notice) showToast(notice.length > noticeLimit ? `${notice.slice(0, noticeLimit)}…` : notice)
}

export const setTheme = ({ mode }: CallArguments): void =>
  setColorMode(normalizeColorMode(textArgument(mode)))

export const setReadingMode = (args: CallArguments) => {
  const on = args.on === true
  // Editing ends before the mode is switched on; switching it off doesn't bring the editing back.
  if (on) setEditing(null)
  setPref(readingModePref, on)
  showToast(translate(on ? "readingMode.turnedOn" : "readingMode.turnedOff"))
  return { on }
}

// Signing out

/** The shell says itself what is still to be sent. The one for Android then starts the page anew. */
export const shellSignOut = async (): Promise<SignOutResult> => {
  const pending = await pendingCount()
  // A failed save alone counts as 1 here, so the session isn't ended while `saveNow` reports
  // failure.
  if (pending > 0) return { signedOut: false, pending }
  return signOutAndReload({ reload: appShellKind() !== "android" })
}
