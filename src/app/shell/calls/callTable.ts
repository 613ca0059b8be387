/** All functions that the native shells for phones can call. */
import { setColorMode } from "#core/navigation/theme/themeStore.ts"
import { currentAccount } from "#data/account/account.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { setPref } from "#data/prefs/preference.ts"
import { saveNow } from "#data/saving/saveNow.ts"
import { todayString, userTimeZone } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore, setEditing, setSelection } from "#model/store/outlineStore.ts"
import { randomPresetCover, writeWhileLive } from "#objects/header/iconAndCoverWrites.ts"
import { revealBlockInPane } from "#outline/commands/revealBlock.ts"
import { runNativeBlockMenuAction } from "#outline/menu/nativeMenu.ts"
import { runFormatAction, runKeyboardAction } from "#outline/touch/nativeBars.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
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
import { shellOpenRoute } from "../routeMessages.ts"
import { listedNotes } from "../shellObjects.ts"
import { type CallArguments, textArgument } from "./callArguments.ts"
import {
  captureToToday,
  createNoteFromShell,
  createOptions,
  createTask,
  journalDaysWithContent,
  openDay,
  taskPreview,
  weekLabel,
} from "./captureCalls.ts"
import {
  listFavorites,
  listNotesForShell,
  listRecent,
  shellSearch,
  tagCounts,
  typeCounts,
} from "./noteLists.ts"
import {
  countConflicts,
  isFavorite,
  pageInfoFor,
  pageMarkdown,
  pickIcon,
  runOnPage,
  setPageLayout,
  toggleFavorite,
  trashPage,
  writeInPart,
} from "./pageCalls.tsx"

/**
 * A function and not a constant, since the store's state is read at the moment of the call.
 */
const allObjects = () => outlineStore.getState().objects

/**
 * `me` is null when there is no current account. The count covers what `listedNotes` lets through,
 * which needn't be all objects.
 */
const account = () => ({
  me: currentAccount()?.user ?? null,
  count: listedNotes(allObjects().values()).length,
})

// The daily review

const reviewOfToday = () => {
  const date = todayString()
  // Uses one `date` for both the summary and the answer, so they agree even if midnight passes
  // meanwhile.
  return { date, goal: reviewTargets, ...reviewSummary(reviewDayCounts(allObjects()), date) }
}

const heatForWidget = () => {
  const date = todayString()
  const levels = reviewLevels(reviewDayCounts(allObjects()), date)
  // The day alone doesn't say where it begins and ends, so the zone goes with it.
  return { date, ...levels, timeZone: userTimeZone() }
}

// Settings and messages

/** A longer message would cover the screen. */
const noticeLimit = 300

const showNotice = ({ text }: CallArguments): void => {
  const notice = textArgument(text)
  // A text of 450 characters is cut to 300 and gets an ellipsis; one of exactly 300 stays whole.
  // An empty or missing text shows no toast.
  if (notice) showToast(notice.length > noticeLimit ? `${notice.slice(0, noticeLimit)}…` : notice)
}

/**
 * A missing mode arrives as an empty text, so `normalizeColorMode` decides what is set then.
 */
const setTheme = ({ mode }: CallArguments): void =>
  setColorMode(normalizeColorMode(textArgument(mode)))

const setReadingMode = (args: CallArguments) => {
  // Just the boolean true turns the mode on: the text "true", the number 1 or a missing argument
  // turn it off.
  const on = args.on === true
  if (on) setEditing(null)
  setPref(readingModePref, on)
  showToast(translate(on ? "readingMode.turnedOn" : "readingMode.turnedOff"))
  return { on }
}

// Signing out

/**
 * Returns the number of unsent changes instead of showing a message. After signing out, the Android
 * shell reloads the page itself.
 */
const shellSignOut = async (): Promise<SignOutResult> => {
  // `pendingCount` saves first and adds 1 if that fails: 2 waiting uploads, 1 waiting file and a
  // failed save give 4.
  const pending = await pendingCount()
  if (pending > 0) return { signedOut: false, pending }
  // `signOutHere` counts again, so the answer can still be `signedOut: false` after a count of 0
  // here.
  return signOutAndReload({ reload: appShellKind() !== "android" })
}

// The table

type Call = (args: CallArguments) => unknown

/** Hides the result from the shell, which only learns that the call is finished. */
const silent =
  (run: Call): Call =>
  async args => {
    // Awaited so that a failure still rejects the shell's call, and null is answered after the
    // work has ended.
    await run(args)
    return null
  }

/** The functions by the names that the shells use. */
const calls: Readonly<Record<string, Call>> = {
  me: account,
  notes: listNotesForShell,
  favorites: listFavorites,
  recent: listRecent,
  tags: tagCounts,
  types: typeCounts,
  wengu: reviewOfToday,
  widgetHeat: heatForWidget,
  search: shellSearch,

  calendar: journalDaysWithContent,
  week: weekLabel,
  open: silent(({ route }) => shellOpenRoute(textArgument(route))),
  openDay,
  capture: captureToToday,

  createOptions,
  createNote: createNoteFromShell,
  taskPreview,
  createTask,

  isFavorite,
  toggleFavorite,
  pageInfo: pageInfoFor,
  pageConflicts: countConflicts,
  pageMarkdown,
  pageLayout: silent(setPageLayout),
  pageIcon: silent(({ id }) => pickIcon(textArgument(id))),
  // Not wrapped in `silent`, so the shell gets what this function returns.
  pageAddCover: ({ id }) => randomPresetCover(textArgument(id)),
  pageRemoveCover: ({ id }) => writeWhileLive(textArgument(id), { cover: undefined }),
  pageTemplate: silent(runOnPage("changeTemplate")),
  pageMerge: silent(runOnPage("pageMerge")),
  pageTidy: silent(runOnPage("tidyHeadings")),
  pageHistory: silent(runOnPage("noteHistory")),
  pagePart: silent(writeInPart),
  pageTrash: silent(trashPage),

  notice: silent(showNotice),
  signOut: shellSignOut,
  setTheme: silent(setTheme),
  setReadingMode,
  saveNow,

  reveal: silent(({ blockId }) => revealBlockInPane(textArgument(blockId))),
  keyboard: silent(({ action }) => runKeyboardAction(textArgument(action))),
  formatAction: silent(({ action, value }) =>
    runFormatAction(textArgument(action), textArgument(value)),
  ),
  blockMenuAction: silent(({ pane, id, action }) =>
    runNativeBlockMenuAction(textArgument(pane), textArgument(id), textArgument(action)),
  ),
  blockMenuClosed: silent(() => setSelection(null)),
}

/**
 * Being async, it turns an error thrown at once by a call into a rejected promise, like a later
 * failure.
 */
export const callFromShell = async (name: unknown, args?: unknown): Promise<unknown> => {
  // Own keys only: `toString` or `constructor` would otherwise find a function inherited from
  // `Object.prototype`.
  const call = typeof name === "string" && Object.hasOwn(calls, name) ? calls[name] : undefined
  if (!call) throw new Error(`没有这个传话：${name}`)
  // Many calls destructure their arguments, which would throw on undefined or null, so anything
  // that isn't a record becomes an empty one.
  return call(isRecord(args) ? args : {})
}
