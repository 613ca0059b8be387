/** The commands of the search palette, in their order. */
import {
  CalendarDays,
  CircleCheck,
  Columns2,
  Contrast,
  Keyboard,
  LayoutTemplate,
  ListTodo,
  ListTree,
  type LucideIcon,
  Maximize,
  Moon,
  Network,
  PanelLeft,
  Pin,
  Rocket,
  Rows3,
  SquareDashed,
  Star,
  Sun,
  Waypoints,
  X,
} from "lucide-react"
import { inAllLanguages, type PaletteCommand } from "#collections/search/paletteCommands.ts"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import type { ShortcutId } from "#core/navigation/keys/shortcutTable.ts"
import { currentNote } from "#core/navigation/notes/currentNote.ts"
import { relatedNotesOn } from "#core/navigation/notes/relatedNotes.ts"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import { focusedSide } from "#core/navigation/tabs/focusSide.ts"
import { makeColumnsEven, openPanelTool } from "#core/navigation/tabs/panel.ts"
import { isDark, isHighContrast, toggleHighContrast } from "#core/navigation/theme/themeStore.ts"
import { noteLayoutOf } from "#data/objects/noteLayouts.ts"
import { openFlyMode } from "#graph/view/openFlyMode.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { convertCurrentToTasks } from "#objects/convert/convertToTasks.ts"
import { toggleNoteLayout } from "#objects/page/NoteLayoutMenu.tsx"
import { saveBlockTemplateFromCurrent } from "#objects/templates/blockTemplateDraft.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { openQuickAdd } from "#tasks/quickAdd/quickAddStore.ts"
import { isSidebarOpen } from "../frame/sidebar/sidebarState.ts"
import {
  type NoteMenuAction,
  type NoteMenuActionId,
  noteMenuActions,
} from "../noteActions/noteActions.ts"
import { openFindBar } from "./openFindBar.ts"
import { runPageCommand } from "./pageCommands.ts"

/**
 * The fixed form of a command. buildPaletteCommands translates the label, collects the keywords
 * and turns the shortcut into a hint. A row may define label and icon as getters, which are then
 * read at each build.
 */
interface CommandRow {
  readonly id: string
  readonly label: MessageKey
  readonly icon: LucideIcon
  /**
   * Added to the keywords as they stand, whatever the language of the application, so a row can
   * list words of several languages.
   */
  readonly words: readonly string[]
  /** These too, in all languages; else those of the label. */
  readonly wordKeys?: readonly MessageKey[]
  /**
   * Only gives the key hint shown beside the command. It doesn't decide what run does, so the two
   * have to be kept in step by hand where a row sets both itself.
   */
  readonly shortcut?: ShortcutId
  /**
   * A row without this is always offered.
   */
  readonly isOffered?: () => boolean
  readonly needsCaret?: boolean
  readonly run: () => unknown
}

/**
 * For rows that do the same as a single key. Spread into a row, it supplies both the hint and the
 * action, so they can't drift apart.
 */
const page = (id: ShortcutId) => ({
  shortcut: id,
  // The side is asked for when the command runs, not when the table is built. The boolean is of no
  // use here, as there is no key to pass on.
  run: () => runPageCommand(id, focusedSide()),
})

/**
 * For rows that open a page. Without a shortcut the property is left out altogether, since
 * spreading undefined adds nothing.
 */
const place = (path: string, shortcut?: ShortcutId) => ({
  ...(shortcut && { shortcut }),
  run: () => navigateToHref(path),
})

/** Says so where there is no note. */
const onCurrentNote = (notHere: MessageKey, run: (objectId: string) => void) => () => {
  // Looked up when the command runs, so it is the note that is current then, not the one from when
  // the table was made.
  const objectId = currentNote()?.id
  if (objectId) run(objectId)
  else showToast(translate(notHere))
}

/** On the selected lines or the one that is written in. Says so where there is none. */
const onCurrentLines = (nothingHere: MessageKey, run: () => boolean) => ({
  needsCaret: true,
  // The action returns false when it found no line to work on, and only then does the message
  // appear.
  run: () => {
    if (!run()) showToast(translate(nothingHere))
  },
})

/**
 * Takes label, icon and shortcut from the note menu, so that both places look the same. It leaves
 * out run: each row that uses this adds its own, as the ones for find and merge do.
 */
const noteLook = (id: NoteMenuActionId) => {
  const { label, icon, shortcut }: NoteMenuAction = noteMenuActions[id]
  return { label, icon, ...(shortcut && { shortcut }) }
}

/** They say themselves what they miss when no note is in view. */
const noteAction = (id: "tidy" | "export" | "print") => ({
  ...noteLook(id),
  // Without a note the action still runs, with an empty id, and reports the lack itself. So this
  // has no message of its own, unlike onCurrentNote.
  run: () => noteMenuActions[id].run?.(currentNote()?.id ?? ""),
})

/**
 * Tries the focused side first and the other one only if no find bar opened there. With the focus
 * in the panel that is panel, then main. The message appears when both have refused.
 */
const findInSomeNote = (): void => {
  const side = focusedSide()
  const isOpen = openFindBar(side, true) || openFindBar(side === "main" ? "panel" : "main", true)
  if (!isOpen) showToast(translate("noteFind.notHere"))
}

/** Read when the palette opens: some labels name what the command would change now. */
const rows: readonly CommandRow[] = [
  {
    id: "graph",
    label: "searchDialog.openGlobalGraph",
    icon: Waypoints,
    words: ["graph", "图谱"],
    ...place("/graph", "goGraph"),
  },
  {
    id: "fly",
    label: "graphFly.command",
    icon: Rocket,
    words: ["fly", "3d", "walk", "漫游", "飞行", "图谱"],
    shortcut: "graphFly",
    run: openFlyMode,
  },
  {
    id: "local-graph",
    label: "searchDialog.openThisNoteSGraph",
    icon: Network,
    words: ["graph", "右侧"],
    ...page("pageGraph"),
  },
  {
    id: "related",
    label: "searchDialog.openRelated",
    icon: Rows3,
    words: [
      "pangtong",
      "related",
      "similar",
      "相关",
      "相關",
      "相关笔记",
      "相關筆記",
      "推荐",
      "右侧",
    ],
    isOffered: relatedNotesOn,
    // Doesn't use page, so no key hint is shown. The row is offered under the same condition that
    // the command checks, so it isn't listed while the command would do nothing.
    run: () => runPageCommand("pageRelated", focusedSide()),
  },
  {
    id: "tree",
    label: "searchDialog.openThisNoteSStructureTree",
    icon: ListTree,
    words: ["tree", "思维导图", "大纲", "outline"],
    shortcut: "pageTree",
    // In the form that the user chose; the key always shows the map.
    run: () => openPanelTool("tree"),
  },
  {
    id: "shortcuts",
    label: "searchDialog.openKeyboardShortcuts",
    icon: Keyboard,
    words: ["快捷键", "keyboard", "shortcuts"],
    ...place("/shortcuts", "pageHelp"),
  },
  {
    id: "today",
    label: "searchDialog.openTodaySJournal",
    icon: CalendarDays,
    words: ["today", "daily", "journal", "calendar", "日记", "日历", "月历", "日期"],
    ...place("/journal", "goJournal"),
  },
  {
    id: "new-task",
    label: "tasks.quickAdd",
    icon: CircleCheck,
    words: ["task", "todo", "gtd", "任务", "任務", "待办"],
    run: openQuickAdd,
  },
  {
    id: "convert-task",
    label: "tasks.convert",
    icon: ListTodo,
    words: ["task", "convert", "任务", "转为", "待办"],
    ...onCurrentLines("tasks.convertNothing", convertCurrentToTasks),
  },
  {
    id: "tasks",
    label: "tasks.openPage",
    icon: ListTodo,
    words: ["tasks", "inbox", "任务", "收件箱"],
    ...place("/tasks"),
  },
  {
    id: "all",
    label: "searchDialog.openAllObjects",
    icon: Rows3,
    words: ["objects", "notes", "列表", "所有对象", "database"],
    ...place("/notes", "goAll"),
  },
  {
    id: "theme",
    // A getter, because the table is made once when the module loads while the theme can change
    // later. A plain value would keep the wording of that first moment.
    get label() {
      return isDark() ? "searchDialog.switchToLightMode" : "searchDialog.switchToDarkMode"
    },
    // Follows the same test as the label, so both show the mode that the command would switch to.
    get icon() {
      return isDark() ? Sun : Moon
    },
    words: ["dark", "light", "外观", "主题", "深色", "浅色", "外觀", "主題", "淺色"],
    wordKeys: [],
    ...page("pageTheme"),
  },
  {
    id: "note-layout",
    // Names the layout that the command would change to. Since the label varies with the note,
    // wordKeys lists both wordings, and the command is found by either one whichever is shown.
    get label() {
      const isDocument = noteLayoutOf(currentNote()?.id ?? "") === "document"
      return isDocument ? "noteLayout.toOutline" : "noteLayout.toDocument"
    },
    icon: Rows3,
    words: ["layout", "document", "outline", "notion", "文档", "大纲", "显示方式", "圆点"],
    wordKeys: ["noteLayout.toOutline", "noteLayout.toDocument"],
    run: onCurrentNote("noteLayout.notHere", id => void toggleNoteLayout(id)),
  },
  {
    id: "contrast",
    // The label changes with the state, but the keywords always hold the wording for turning
    // contrast on, in all languages, so the same search finds the command in both states.
    get label() {
      return isHighContrast()
        ? "searchDialog.turnOffHighContrast"
        : "searchDialog.turnOnHighContrast"
    },
    icon: Contrast,
    words: [
      "contrast",
      "high contrast",
      "accessibility",
      "对比度",
      "高对比",
      "對比",
      "外观",
      "外觀",
    ],
    wordKeys: ["searchDialog.turnOnHighContrast"],
    run: toggleHighContrast,
  },
  {
    id: "sidebar",
    // The empty wordKeys below isn't the same as leaving it out: it keeps the changing label out
    // of the keywords, and only the listed words remain.
    get label() {
      return isSidebarOpen() ? "searchDialog.collapseSidebar" : "searchDialog.expandSidebar"
    },
    icon: PanelLeft,
    words: ["sidebar", "侧边栏"],
    wordKeys: [],
    ...page("pageSidebar"),
  },
  {
    id: "close",
    label: "singleKeys.closeTab",
    icon: X,
    words: ["close", "tab", "关闭", "標籤"],
    ...page("pageClose"),
  },
  {
    id: "pin",
    label: "singleKeys.pinTab",
    icon: Pin,
    words: ["pin", "tab", "固定", "置顶", "钉住"],
    ...page("pagePin"),
  },
  {
    id: "rate",
    label: "singleKeys.rate",
    icon: Star,
    words: ["maturity", "importance", "rate", "成熟度", "重要性", "评级"],
    ...page("pageRate"),
  },
  {
    id: "tidy-headings",
    ...noteAction("tidy"),
    words: ["heading", "h2", "h3", "标题", "标题层级", "格式化", "规范"],
  },
  {
    id: "find-replace",
    ...noteLook("find"),
    words: ["find", "replace", "search", "查找", "替换", "搜尋", "取代"],
    // The palette still holds the focus.
    run: () => requestAnimationFrame(findInSomeNote),
  },
  {
    id: "export-note",
    ...noteAction("export"),
    words: ["markdown", "md", "export", "download", "导出", "下载", "AI"],
  },
  {
    id: "print-note",
    ...noteAction("print"),
    words: ["pdf", "print", "打印", "列印", "导出"],
  },
  {
    id: "merge",
    ...noteLook("merge"),
    words: ["merge", "合并", "合併", "重复"],
    ...page("pageMerge"),
  },
  {
    id: "even-columns",
    label: "rightPanel.evenColumns",
    icon: Columns2,
    words: ["split", "even", "equal", "平分", "等宽", "两栏", "右侧"],
    run: makeColumnsEven,
  },
  {
    id: "zen",
    label: "searchDialog.toggleZen",
    icon: Maximize,
    words: ["zen", "fullscreen", "全屏", "专注"],
    wordKeys: ["searchDialog.toggleZen", "registry.toggleZenMode"],
    ...page("pageZen"),
  },
  {
    id: "templates",
    label: "templatesPage.title",
    icon: LayoutTemplate,
    words: ["template", "templates", "muban", "模板", "2w2h"],
    wordKeys: ["templatesPage.title", "templateKinds.block", "templateKinds.page"],
    ...place("/templates"),
  },
  {
    id: "save-block-template",
    label: "saveBlockTemplate.menu",
    icon: SquareDashed,
    words: ["template", "save", "模板", "存为"],
    ...onCurrentLines("saveBlockTemplate.nothing", saveBlockTemplateFromCurrent),
  },
]

/**
 * Makes a fresh list at each call and keeps the order of the table. Taking the rows apart here is
 * what runs the getters, so labels and offers are those of this moment and don't follow later
 * changes. Keywords come from wordKeys or, without them, the label: for the row tasks, its label
 * in all languages, then tasks, inbox and the two Chinese words.
 */
export const buildPaletteCommands = (): readonly PaletteCommand[] =>
  rows
    .filter(({ isOffered }) => isOffered?.() ?? true)
    .map(({ id, label, icon, words, wordKeys, shortcut, needsCaret = false, run }) => ({
      id,
      label: translate(label),
      keywords: [...inAllLanguages(...(wordKeys ?? [label])), ...words],
      icon,
      ...(shortcut && { keys: shortcutHint(shortcut) }),
      needsCaret,
      // Drops whatever the command returns, be it a boolean or a promise, so each command has to
      // tell the user itself how it went.
      run: () => void run(),
    }))
