import { saveNow } from "#data/saving/saveNow.ts"
import { setSelection } from "#model/store/outlineStore.ts"
import { randomPresetCover } from "#objects/header/randomPresetCover.ts"
import { writeWhileLive } from "#objects/header/writeWhileLive.ts"
import { revealBlockInPane } from "#outline/commands/revealBlock.ts"
import { runNativeBlockMenuAction } from "#outline/menu/nativeMenu.ts"
import { runKeyboardAction } from "#outline/touch/keyboardActions.ts"
import { runFormatAction } from "#outline/touch/nativeToolbar.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { shellOpenRoute } from "../routeMessages.ts"
import * as application from "./applicationCalls.ts"
import { type CallArguments, textArgument } from "./callArguments.ts"
import * as creation from "./creationCalls.ts"
import * as journal from "./journalCalls.ts"
import * as lists from "./noteLists.ts"
import * as page from "./pageCalls.ts"
import { pickIcon } from "./pickIcon.tsx"
import { shellSearch } from "./shellSearch.ts"

type Call = (args: CallArguments) => unknown

/** The shell learns only that it is done. */
const silent =
  (run: Call): Call =>
  async args => {
    await run(args)
    return null
  }

/** All that a mobile shell can ask of the page, by the name of the call. */
const calls: Readonly<Record<string, Call>> = {
  me: application.account,
  notes: lists.listNotesForShell,
  favorites: lists.listFavorites,
  recent: lists.listRecent,
  tags: lists.tagCounts,
  types: lists.typeCounts,
  wengu: application.reviewOfToday,
  widgetHeat: application.heatForWidget,
  search: shellSearch,

  calendar: journal.journalDaysWithContent,
  week: journal.weekLabel,
  open: silent(({ route }) => shellOpenRoute(textArgument(route))),
  openDay: journal.openDay,
  capture: journal.captureToToday,

  createOptions: creation.createOptions,
  createNote: creation.createNoteFromShell,
  taskPreview: creation.taskPreview,
  createTask: creation.createTask,

  isFavorite: page.isFavorite,
  toggleFavorite: page.toggleFavorite,
  pageInfo: page.pageInfoFor,
  pageConflicts: page.countConflicts,
  pageMarkdown: page.pageMarkdown,
  pageLayout: silent(page.setPageLayout),
  pageIcon: silent(({ id }) => pickIcon(textArgument(id))),
  pageAddCover: ({ id }) => randomPresetCover(textArgument(id)),
  pageRemoveCover: ({ id }) => writeWhileLive(textArgument(id), { cover: undefined }),
  pageTemplate: silent(page.runNoteAction("template")),
  pageMerge: silent(page.runNoteAction("merge")),
  pageTidy: silent(page.runNoteAction("tidy")),
  pageHistory: silent(page.runNoteAction("history")),
  pagePart: silent(page.writeInPart),
  pageTrash: silent(page.trashPage),

  notice: silent(application.showNotice),
  signOut: application.shellSignOut,
  setTheme: silent(application.setTheme),
  setReadingMode: application.setReadingMode,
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

export const callFromShell = async (name: unknown, args?: unknown): Promise<unknown> => {
  const call = typeof name === "string" && Object.hasOwn(calls, name) ? calls[name] : undefined
  if (!call) throw new Error(`没有这个传话：${name}`)
  return call(isRecord(args) ? args : {})
}
