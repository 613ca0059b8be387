/**
 * Every command of the application and every other key that does something, in the order in which keys
 * are matched and the page of shortcuts lists them. Several commands may share a key: what is selected or
 * edited then decides.
 *
 * A new command is a row here: its name, its keys, and where else it is offered. The compiler then asks what
 * the command does: for a row that is `inApp` in `app/commands/commands.ts`, for one that is `inOutline` in
 * `runOutlineCommand.ts`, and for one that is `onSelection` in `selectionKeys.ts`. The keys of all other rows
 * are handled by the part that has the focus, such as `editorKeymap.ts`, `TreeView.tsx` or `flyModel.ts`.
 * Where that doesn't call `matchesShortcut`, it has to change together with the row.
 */
import {
  AppWindow,
  CalendarDays,
  ChartNetwork,
  Columns2,
  Contrast,
  FileDown,
  Heading2,
  History,
  Keyboard,
  LayoutTemplate,
  Text as Lines,
  Link,
  ListTree,
  type LucideIcon,
  Maximize,
  Merge,
  MonitorSmartphone,
  Moon,
  Orbit,
  PanelLeft,
  Pin,
  Printer,
  Rocket,
  Rows3,
  SquareCheck,
  SquareDashed,
  Star,
  Sun,
  TextSearch,
  Trash2,
  Waypoints,
  X,
} from "lucide-react"
import type { MessageKey } from "#model/i18n/messages.ts"
import type { MessageParams } from "#model/i18n/translate.ts"
import { isLinuxDesktop } from "#shared/lib/platform.ts"
import { searchShortcut } from "./searchShortcut.ts"

/** The layer of keys that a single-key command belongs to. */
export type ShortcutLayer = "selection" | "page"

interface PaletteEntry {
  readonly id: string
  /** The order in the palette. The gaps are for entries that are no commands. */
  readonly place: number
  /** The name in the palette, if it isn't that of the page of shortcuts. */
  readonly label?: MessageKey
  /** For a switch: how it looks while it is on. */
  readonly whenOn?: { readonly label: MessageKey; readonly icon?: LucideIcon }
  /** Further words by which the command is found. */
  readonly words: readonly string[]
  /** Texts whose words also find the command, in all languages. By default that is the label. */
  readonly wordKeys?: readonly MessageKey[]
  readonly hidesKeys?: true
  /** The command acts on the selected lines or on the line with the caret, or gives the caret back to it. */
  readonly needsCaret?: true
}

export interface CommandRow {
  readonly label: MessageKey
  readonly labelParams?: MessageParams
  /**
   * Parts joined by "+": modifiers, then the key by its physical code or by the character that it
   * types. "Mod" is the command key on a Mac and Ctrl elsewhere. Two texts with a blank between are
   * pressed one after the other.
   */
  readonly keys: readonly string[]
  /** Used instead of `keys` on keyboards without a command key. An empty list means no shortcut. */
  readonly windows?: readonly string[]
  /** Used instead of `keys` in the desktop shell on a Mac. */
  readonly app?: readonly string[]
  /**
   * The heading on the page of shortcuts, together with `context`. A command
   * without keys isn't listed there.
   */
  readonly group?: MessageKey
  readonly context?: MessageKey
  /**
   * For a single key: where it counts while no text is edited. "anywhere" is for
   * combinations that always count.
   */
  readonly where?: ShortcutLayer | "both" | "anywhere"
  readonly sequence?: boolean
  /** The keys count by their places on an American keyboard, whatever is printed on them. */
  readonly byPlace?: true
  /** Only the desktop shell has the command. */
  readonly appOnly?: boolean
  /** Offered only while this part of the application is switched on. */
  readonly feature?: "related"
}

/** A command that the application runs itself, and may offer in other places than the keyboard. */
export interface AppCommandRow extends CommandRow {
  readonly inApp: true
  readonly icon?: LucideIcon
  readonly palette?: PaletteEntry
  /** The order in the menu of a note, where every ten is a group. */
  readonly noteMenu?: number
  /** The message when there is nothing that the command could act on. */
  readonly missing?: MessageKey
}

/** A command that the outline runs on the current block or the selection. */
interface HandledCommandRow extends CommandRow {
  readonly handled: true
}

/** A single key for selected lines. */
interface SelectionCommandRow extends CommandRow {
  readonly where: "selection"
}

type More = Partial<CommandRow>
/** A command that is offered in a menu or in the palette needs an icon. */
type AppMore = Partial<AppCommandRow> &
  ({ readonly icon: LucideIcon } | { readonly palette?: undefined; readonly noteMenu?: undefined })

/** Makes the rows of one group from label, keys, context and further members. */
const inGroup =
  (group: MessageKey) =>
  (
    label: MessageKey,
    keys: string | readonly string[],
    context: MessageKey,
    more?: More,
  ): CommandRow => ({
    group,
    label,
    keys: typeof keys === "string" ? [keys] : keys,
    context,
    ...more,
  })

/** A row whose command is defined in `app/commands/commands.ts`. */
const inApp = (row: CommandRow, more?: AppMore): AppCommandRow => ({ ...row, ...more, inApp: true })

/** A row whose command is defined in `runOutlineCommand.ts`. */
const inOutline = (row: CommandRow): HandledCommandRow => ({ ...row, handled: true })

const structure = inGroup("registry.outlineStructure")
const moving = inGroup("registry.selectionAndMovement")
const navigation = inGroup("registry.navigationAndPanels")
const format = inGroup("formatToolbar.textFormatting")
const links = inGroup("backlinks.link")
const clipboard = inGroup("registry.undoAndClipboard")
const flying = inGroup("graphFly.group")

/** A row whose command is defined in `selectionKeys.ts`. */
const onSelection = (label: MessageKey, key: string, more?: More): SelectionCommandRow => ({
  ...inGroup("singleKeys.groupSelection")(label, key, "singleKeys.ctxSelection", more),
  where: "selection",
})

const onPage = (label: MessageKey, key: string, more?: AppMore): AppCommandRow =>
  inApp(inGroup("singleKeys.groupPage")(label, key, "singleKeys.ctxPage", { where: "page" }), more)

const goTo = (label: MessageKey, keys: string, more?: AppMore): AppCommandRow =>
  inApp(inGroup("singleKeys.groupGo")(label, keys, "singleKeys.ctxGo", { sequence: true }), more)

/** A combination that also counts while a text is edited. */
const anywhere = (
  label: MessageKey,
  keys: string | readonly string[],
  context: MessageKey,
  more?: AppMore,
): AppCommandRow => inApp(navigation(label, keys, context, { where: "anywhere" }), more)

const withoutKeys = (
  label: MessageKey,
  icon: LucideIcon,
  more: Omit<AppCommandRow, "icon" | "label" | "keys" | "inApp">,
): AppCommandRow => inApp({ label, keys: [] }, { ...more, icon })

const inDesktop = (label: MessageKey, keys: readonly string[], context: MessageKey): CommandRow =>
  inGroup("desktopApp.group")(label, keys, context, { windows: [], appOnly: true })

const level = (v0: number) => ({ labelParams: { v0 } })

export const commandTable = {
  collapse: inOutline(
    structure(
      "registry.collapseBlock",
      "Mod+ArrowUp",
      "registry.editingABlockOrSelectingBlocksWith",
    ),
  ),
  expand: inOutline(
    structure(
      "registry.expandBlock",
      "Mod+ArrowDown",
      "registry.editingABlockOrSelectingBlocksWith2",
    ),
  ),
  toggleFold: inOutline(
    structure(
      "registry.toggleBlockCollapse",
      "Mod+Semicolon",
      "registry.currentOrSelectedBlocksNoChangeIf",
      // On Linux, Ctrl+; opens the desktop's own emoji picker.
      isLinuxDesktop() ? { windows: ["Ctrl+Alt+Semicolon"] } : {},
    ),
  ),
  foldAll: inApp(
    structure("registry.expandOrCollapseAll", "Shift+KeyF", "singleKeys.ctxPage", {
      where: "both",
    }),
  ),
  zoomIn: inOutline(
    navigation(
      "registry.zoomIntoBlock",
      ["Mod+Period", "Mod+Shift+Period"],
      "registry.currentEditingBlockOrSelectionEndpointAvoids",
      { windows: ["Ctrl+Alt+Period"] },
    ),
  ),
  zoomOut: inOutline(
    navigation("registry.zoomOutOneLevel", "Mod+Comma", "registry.currentOutlinePane", {
      windows: ["Ctrl+Alt+Comma"],
    }),
  ),
  moveUp: inOutline(
    moving(
      "registry.moveBlockUp",
      ["Mod+Shift+ArrowUp", "Alt+Shift+ArrowUp"],
      "registry.currentBlockOrConsecutiveSiblingsLegacyShortcuts",
      { windows: ["Alt+Shift+ArrowUp"] },
    ),
  ),
  moveDown: inOutline(
    moving(
      "registry.moveBlockDown",
      ["Mod+Shift+ArrowDown", "Alt+Shift+ArrowDown"],
      "registry.currentBlockOrConsecutiveSiblingsLegacyShortcuts",
      { windows: ["Alt+Shift+ArrowDown"] },
    ),
  ),
  selectAll: inOutline(
    moving(
      "registry.selectAllBlocksInScope",
      "Mod+Shift+KeyA",
      "registry.selectsVisibleBlocksInThisPaneCollapsed",
    ),
  ),
  followLink: inOutline(
    navigation("registry.followLink", "Mod+KeyO", "registry.followLinkContext"),
  ),
  followLinkRight: inOutline(
    navigation("registry.followLinkRight", "Mod+Shift+KeyO", "registry.followLinkContext"),
  ),
  shortcuts: inApp(
    navigation(
      "searchDialog.openKeyboardShortcuts",
      "KeyG KeyS",
      "registry.outsideTextInputsAlsoAvailableFromThe",
      { sequence: true },
    ),
  ),

  split: structure(
    "registry.createOrSplitBlock",
    "Enter",
    "registry.textBlocksInsertsANewlineInCode",
  ),
  newline: structure("registry.newlineWithinBlock", "Shift+Enter", "registry.textEditing"),
  indent: structure("registry.indentBlock", "Tab", "registry.textOrBlockSelectionIndentsCodeMoves"),
  outdent: structure(
    "registry.outdentBlock",
    "Shift+Tab",
    "registry.textOrBlockSelectionOutdentsCodeMoves",
  ),
  selectUp: moving(
    "registry.extendOrShrinkSelectionUpward",
    "Shift+ArrowUp",
    "registry.selectsTextFirstAtTheFirstLine",
  ),
  selectDown: moving(
    "registry.extendOrShrinkSelectionDownward",
    "Shift+ArrowDown",
    "registry.selectsTextFirstAtTheLastLine",
  ),
  escape: moving(
    "registry.exitEditingOrClearSelection",
    "Escape",
    "registry.editingSelectCurrentBlockClearSelectionCloses",
  ),
  listTrash: moving("registry.listTrash", ["Backspace", "Delete"], "registry.listTrashContext"),
  listClear: moving("registry.listClear", "Escape", "registry.listClearContext"),
  listSelectAll: moving("registry.listSelectAll", "Mod+KeyA", "registry.listSelectAllContext"),
  edit: moving(
    "registry.editSelectedBlock",
    "Enter",
    "registry.inBlockSelectionCreatesTextAfterStandalone",
  ),
  arrows: moving(
    "registry.moveCursorOrBlockSelection",
    ["ArrowUp", "ArrowDown", "ArrowLeft", "ArrowRight"],
    "registry.movesAcrossBlocksAtTextBoundariesMoves",
  ),
  all: moving(
    "registry.selectAllTextOrBlocks",
    "Mod+KeyA",
    "registry.selectsAllTextInTheEditingBlock",
  ),
  delete: structure(
    "registry.deleteOrMergeBlocks",
    ["Backspace", "Delete"],
    "registry.deletesSelectedSubtreesMergesAtTextBoundaries",
  ),

  bold: format("registry.bold", "Mod+KeyB", "registry.textEditing"),
  italic: format("registry.italic", "Mod+KeyI", "registry.textEditing"),
  strike: format("registry.strikethrough", "Mod+Shift+KeyS", "registry.textEditing"),
  underline: format("registry.underline", "Mod+KeyU", "registry.textEditing"),
  code: format("registry.inlineCode", "Mod+KeyE", "registry.textEditing"),
  highlight: format(
    "registry.highlight",
    "Mod+Shift+KeyH",
    "registry.textEditingLastHighlightColor",
  ),
  heading0: format(
    "registry.textStyle",
    "Mod+Alt+Digit0",
    "registry.editingOrSelectedBlocksDoesNotApply",
  ),
  heading2: format(
    "registry.headingValue",
    ["Mod+Digit2", "Mod+Alt+Digit2", "Mod+Alt+Digit1"],
    "registry.editingOrSelectedBlocksDoesNotApply",
    level(2),
  ),
  heading3: format(
    "registry.headingValue",
    ["Mod+Digit3", "Mod+Alt+Digit3"],
    "registry.editingOrSelectedBlocksDoesNotApply",
    level(3),
  ),
  heading4: format(
    "registry.headingValue",
    ["Mod+Digit4", "Mod+Alt+Digit4"],
    "registry.editingOrSelectedBlocksDoesNotApply",
    level(4),
  ),
  todo: structure(
    "registry.toDoOrCompleted",
    "Mod+Enter",
    "registry.textOrBlockSelectionExitsCodeBlocks",
  ),
  inlineCodeSelection: format("inlineCode.shortcut", "`", "inlineCode.context"),
  mention: links("formatToolbar.superLinking", "@", "registry.superLinkingContext"),
  link: links("registry.addUrlLink", "Mod+KeyK", "registry.withTextSelected"),

  printNote: anywhere("print.menu", "Mod+KeyP", "print.context", {
    icon: Printer,
    noteMenu: 25,
    palette: { id: "print-note", place: 220, words: ["pdf", "print", "打印", "列印", "导出"] },
    missing: "export.noNote",
  }),
  copyNoteLink: anywhere("appLinks.copyLink", "Mod+Shift+KeyL", "appLinks.copyLinkContext", {
    icon: Link,
    noteMenu: 14,
  }),
  findInNote: anywhere("noteFind.find", "Mod+KeyF", "noteFind.shortcutContext"),
  replaceInNote: anywhere("noteFind.menu", "Mod+Alt+KeyF", "noteFind.shortcutContext", {
    windows: ["Ctrl+KeyH"],
    icon: TextSearch,
    noteMenu: 21,
    palette: {
      id: "find-replace",
      place: 200,
      words: ["find", "replace", "search", "查找", "替换", "搜尋", "取代"],
    },
    missing: "noteFind.notHere",
  }),
  search: anywhere(
    "searchDialog.searchObjectsBlocksAndCommands",
    `Mod+${searchShortcut}`,
    "registry.withoutATextSelectionSelectsEnterOpens",
    { group: "appSidebar.search" },
  ),

  undo: clipboard("registry.undo", "Mod+KeyZ", "registry.globalNoteUndoTextInputsKeepTheir"),
  redo: clipboard("registry.redo", ["Mod+Shift+KeyZ", "Mod+KeyY"], "registry.globalNoteRedo"),
  copy: clipboard("registry.copy", "Mod+KeyC", "registry.selectedTextOrBlocksIncludingChildren"),
  cut: clipboard("registry.cut", "Mod+KeyX", "registry.selectedTextOrBlocksIncludingChildren"),
  paste: clipboard("registry.paste", "Mod+KeyV", "registry.textBlockStructureOrImages"),

  sidebar: navigation(
    "registry.toggleSidebar",
    "Mod+Backslash",
    "registry.withinTheAppDisabledDuringImeComposition",
  ),
  tree: anywhere(
    "registry.openKnowledgeTree",
    "Ctrl+KeyM",
    "registry.anywhereIncludingWhileEditing",
  ),
  treeFullscreen: anywhere(
    "registry.openKnowledgeTreeFullscreen",
    "Ctrl+Shift+KeyM",
    "registry.anywhereIncludingWhileEditing",
    { windows: ["Ctrl+Alt+KeyM"] },
  ),
  zen: anywhere(
    "registry.toggleZenMode",
    "Ctrl+Shift+KeyF",
    "registry.anywhereIncludingWhileEditing",
    { windows: ["Ctrl+Alt+KeyF"] },
  ),
  treeLevel: navigation(
    "registry.knowledgeTreeExpandToLevel",
    ["Digit1", "Digit2", "Digit3", "Digit4", "Digit0"],
    "registry.insideTheKnowledgeTreeZeroIsAll",
  ),
  treeMove: navigation(
    "registry.treeMove",
    ["ArrowDown", "ArrowUp", "KeyJ", "KeyK"],
    "registry.insideTheKnowledgeTreeMindmapUpDown",
  ),
  treeInOut: navigation(
    "registry.treeInOut",
    ["ArrowRight", "ArrowLeft"],
    "registry.insideTheKnowledgeTree",
  ),
  treeToggle: navigation("registry.treeToggle", "Space", "registry.insideTheKnowledgeTree"),
  treeToggleBranch: navigation(
    "registry.treeToggleBranch",
    "Shift+Space",
    "registry.insideTheKnowledgeTree",
  ),
  treeStep: navigation(
    "registry.treeStep",
    ["PageDown", "PageUp"],
    "registry.insideTheKnowledgeTreeStep",
  ),
  treeEdge: navigation("registry.treeEdge", ["Home", "End"], "registry.insideTheKnowledgeTree"),
  treeLocate: navigation("registry.treeLocate", "Enter", "registry.insideTheKnowledgeTree"),
  treeFit: navigation("registry.knowledgeTreeFit", "KeyF", "registry.insideTheKnowledgeTree"),
  graphFly: inApp(flying("graphFly.toggle", "KeyF", "graphFly.toggleContext"), {
    icon: Rocket,
    palette: {
      id: "fly",
      place: 20,
      label: "graphFly.command",
      words: ["fly", "3d", "walk", "漫游", "飞行", "图谱"],
    },
  }),
  graphFlyMove: flying("graphFly.move", ["KeyW", "KeyA", "KeyS", "KeyD"], "graphFly.inFly", {
    byPlace: true,
  }),
  graphFlyUpDown: flying("graphFly.upDown", ["Space", "Shift"], "graphFly.inFly"),
  graphFlyLook: flying(
    "graphFly.look",
    ["ArrowUp", "ArrowDown", "ArrowLeft", "ArrowRight"],
    "graphFly.inFly",
  ),
  graphFlyBoost: flying("graphFly.boost", "Alt", "graphFly.inFly"),
  closeTabAnywhere: anywhere("singleKeys.closeTab", "Ctrl+KeyW", "singleKeys.closeAnywhere", {
    windows: [],
    app: ["Mod+KeyW", "Ctrl+KeyW"],
  }),
  tabs: navigation(
    "registry.switchTabs",
    ["ArrowLeft", "ArrowRight", "Home", "End"],
    "registry.whenTheTabBarIsFocusedEnter",
  ),

  selNext: onSelection("singleKeys.selNext", "KeyJ"),
  selPrev: onSelection("singleKeys.selPrev", "KeyK"),
  styleText: onSelection("singleKeys.styleText", "Digit0"),
  styleH2: onSelection("registry.headingValue", "Digit2", level(2)),
  styleH3: onSelection("registry.headingValue", "Digit3", level(3)),
  styleH4: onSelection("registry.headingValue", "Digit4", level(4)),
  selTodo: onSelection("registry.toDoOrCompleted", "KeyT"),
  selFold: onSelection("singleKeys.fold", "KeyF"),
  selOpen: onSelection("registry.zoomIntoBlock", "KeyO"),
  selOpenPanel: onSelection("singleKeys.openPanel", "Shift+KeyO"),
  selDelete: onSelection("singleKeys.deleteBlocks", "KeyD"),
  selUndo: onSelection("registry.undo", "KeyZ"),
  selHighlight: onSelection("singleKeys.highlightBlock", "KeyH"),
  selCopy: onSelection("registry.copy", "KeyC"),
  selRef: onSelection("blockMenu.copyBlockReference", "KeyR"),
  selMenu: onSelection("singleKeys.blockMenu", "KeyM"),

  pageSearch: onPage("appSidebar.search", "Slash"),
  pageHelp: onPage("searchDialog.openKeyboardShortcuts", "Shift+Slash", {
    icon: Keyboard,
    palette: { id: "shortcuts", place: 60, words: ["快捷键", "keyboard", "shortcuts"] },
  }),
  pageSidebar: onPage("registry.toggleSidebar", "BracketLeft", {
    icon: PanelLeft,
    palette: {
      id: "sidebar",
      place: 150,
      label: "searchDialog.expandSidebar",
      whenOn: { label: "searchDialog.collapseSidebar" },
      words: ["sidebar", "侧边栏"],
      wordKeys: [],
    },
  }),
  pagePanel: onPage("singleKeys.togglePanel", "BracketRight"),
  pageZen: onPage("registry.toggleZenMode", "Backslash", {
    icon: Maximize,
    palette: {
      id: "zen",
      place: 250,
      label: "searchDialog.toggleZen",
      words: ["zen", "fullscreen", "全屏", "专注"],
      wordKeys: ["searchDialog.toggleZen", "registry.toggleZenMode"],
    },
  }),
  pagePart1: onPage("singleKeys.part", "Digit1"),
  pagePart2: onPage("singleKeys.part", "Digit2", { labelParams: { v0: "agency" } }),
  pagePart3: onPage("singleKeys.part", "Digit3", { labelParams: { v0: "reference" } }),
  pageTree: onPage("registry.openKnowledgeTree", "KeyK", {
    icon: ListTree,
    palette: {
      id: "tree",
      place: 50,
      label: "searchDialog.openThisNoteSStructureTree",
      words: ["tree", "思维导图", "大纲", "outline"],
    },
  }),
  pageTreeFull: onPage("registry.openKnowledgeTreeFullscreen", "Shift+KeyK"),
  pageGraph: onPage("singleKeys.noteGraph", "KeyL", {
    icon: ChartNetwork,
    palette: {
      id: "local-graph",
      place: 30,
      label: "searchDialog.openThisNoteSGraph",
      words: ["graph", "右侧"],
    },
  }),
  pageRelated: onPage("singleKeys.related", "KeyR", {
    feature: "related",
    icon: Orbit,
    palette: {
      id: "related",
      place: 40,
      label: "searchDialog.openRelated",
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
      hidesKeys: true,
    },
  }),
  pageStar: onPage("singleKeys.favorite", "KeyS"),
  pagePin: onPage("singleKeys.pinTab", "Shift+KeyP", {
    icon: Pin,
    palette: { id: "pin", place: 170, words: ["pin", "tab", "固定", "置顶", "钉住"] },
  }),
  pageRate: onPage("singleKeys.rate", "KeyM", {
    icon: Star,
    palette: {
      id: "rate",
      place: 180,
      words: ["maturity", "importance", "rate", "成熟度", "重要性", "评级"],
    },
    missing: "singleKeys.nothingToRate",
  }),
  pageMerge: onPage("merge.menu", "Shift+KeyM", {
    icon: Merge,
    noteMenu: 12,
    palette: { id: "merge", place: 230, words: ["merge", "合并", "合併", "重复"] },
    missing: "merge.nothingToMerge",
  }),
  pageIteration: onPage("singleKeys.iteration", "KeyI"),
  pageProps: onPage("singleKeys.properties", "KeyP"),
  pageWide: onPage("singleKeys.wide", "KeyW"),
  pageNew: onPage("singleKeys.newNote", "KeyN"),
  pageTask: onPage("tasks.quickAdd", "KeyT", {
    icon: SquareCheck,
    palette: {
      id: "new-task",
      place: 80,
      words: ["task", "todo", "gtd", "任务", "任務", "待办"],
      hidesKeys: true,
      needsCaret: true,
    },
  }),
  pageTheme: onPage("singleKeys.theme", "KeyA", {
    icon: Moon,
    palette: {
      id: "theme",
      place: 120,
      label: "searchDialog.switchToDarkMode",
      whenOn: { label: "searchDialog.switchToLightMode", icon: Sun },
      words: ["dark", "light", "外观", "主题", "深色", "浅色", "外觀", "主題", "淺色"],
      wordKeys: [],
    },
  }),
  pageClose: onPage("singleKeys.closeTab", "KeyX", {
    icon: X,
    palette: { id: "close", place: 160, words: ["close", "tab", "关闭", "標籤"] },
  }),
  pageCloseOthers: onPage("singleKeys.closeOthers", "Shift+KeyX"),
  pagePrevDay: onPage("singleKeys.prevDay", "Comma"),
  pageNextDay: onPage("singleKeys.nextDay", "Period"),

  goJournal: goTo("singleKeys.goJournal", "KeyG KeyJ", {
    icon: CalendarDays,
    palette: {
      id: "today",
      place: 70,
      label: "searchDialog.openTodaySJournal",
      words: ["today", "daily", "journal", "calendar", "日记", "日历", "月历", "日期"],
    },
  }),
  goAll: goTo("singleKeys.goAll", "KeyG KeyA", {
    icon: Lines,
    palette: {
      id: "all",
      place: 110,
      label: "searchDialog.openAllObjects",
      words: ["objects", "notes", "列表", "所有对象", "database"],
    },
  }),
  goGraph: goTo("singleKeys.goGraph", "KeyG KeyG", {
    icon: Waypoints,
    palette: {
      id: "graph",
      place: 10,
      label: "searchDialog.openGlobalGraph",
      words: ["graph", "图谱"],
    },
  }),
  goTrash: goTo("singleKeys.goTrash", "KeyG KeyT"),
  goRecent: goTo("singleKeys.goRecent", "KeyG KeyR"),

  appSettings: inDesktop("desktopApp.openSettings", ["Mod+Comma"], "desktopApp.settingsContext"),
  appBack: inDesktop(
    "desktopApp.back",
    ["Mod+BracketLeft", "Mod+ArrowLeft"],
    "desktopApp.historyContext",
  ),
  appForward: inDesktop(
    "desktopApp.forward",
    ["Mod+BracketRight", "Mod+ArrowRight"],
    "desktopApp.historyContext",
  ),
  appFind: inDesktop("desktopApp.find", ["Mod+KeyF"], "desktopApp.findContext"),
  appFindNext: inDesktop(
    "desktopApp.findNext",
    ["Mod+KeyG", "Mod+Shift+KeyG"],
    "desktopApp.findContext",
  ),
  appNewWindow: inDesktop("desktopApp.newWindow", ["Mod+KeyN"], "desktopApp.windowContext"),
  appCloseWindow: inDesktop(
    "desktopApp.closeWindow",
    ["Mod+Shift+KeyW"],
    "desktopApp.windowContext",
  ),

  convertToTasks: withoutKeys("tasks.convert", SquareCheck, {
    palette: {
      id: "convert-task",
      place: 90,
      words: ["task", "convert", "任务", "转为", "待办"],
      needsCaret: true,
    },
    missing: "tasks.convertNothing",
  }),
  openTasks: withoutKeys("tasks.openPage", SquareCheck, {
    palette: { id: "tasks", place: 100, words: ["tasks", "inbox", "任务", "收件箱"] },
  }),
  noteLayout: withoutKeys("noteLayout.toDocument", Rows3, {
    noteMenu: 22,
    palette: {
      id: "note-layout",
      place: 130,
      whenOn: { label: "noteLayout.toOutline" },
      words: ["layout", "document", "outline", "notion", "文档", "大纲", "显示方式", "圆点"],
      wordKeys: ["noteLayout.toOutline", "noteLayout.toDocument"],
    },
    missing: "noteLayout.notHere",
  }),
  highContrast: withoutKeys("searchDialog.turnOnHighContrast", Contrast, {
    palette: {
      id: "contrast",
      place: 140,
      whenOn: { label: "searchDialog.turnOffHighContrast" },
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
    },
  }),
  tidyHeadings: withoutKeys("tidyHeadings.menu", Heading2, {
    noteMenu: 13,
    palette: {
      id: "tidy-headings",
      place: 190,
      words: ["heading", "h2", "h3", "标题", "标题层级", "格式化", "规范"],
    },
    missing: "tidyHeadings.notHere",
  }),
  exportNote: withoutKeys("export.noteMenu", FileDown, {
    noteMenu: 24,
    palette: {
      id: "export-note",
      place: 210,
      whenOn: { label: "export.wholeNote" },
      words: ["markdown", "md", "export", "download", "导出", "下载", "AI"],
    },
    missing: "export.noNote",
  }),
  evenColumns: withoutKeys("rightPanel.evenColumns", Columns2, {
    palette: {
      id: "even-columns",
      place: 240,
      words: ["split", "even", "equal", "平分", "等宽", "两栏", "右侧"],
    },
  }),
  openTemplates: withoutKeys("templatesPage.title", LayoutTemplate, {
    palette: {
      id: "templates",
      place: 260,
      words: ["template", "templates", "muban", "模板", "2w2h"],
      wordKeys: ["templatesPage.title", "templateKinds.block", "templateKinds.page"],
    },
  }),
  saveBlockTemplate: withoutKeys("saveBlockTemplate.menu", SquareDashed, {
    palette: {
      id: "save-block-template",
      place: 270,
      words: ["template", "save", "模板", "存为"],
      needsCaret: true,
    },
    missing: "saveBlockTemplate.nothing",
  }),
  changeTemplate: withoutKeys("templates.changeMenu", LayoutTemplate, { noteMenu: 11 }),
  copyAppLink: withoutKeys("appLinks.copyAppLink", MonitorSmartphone, { noteMenu: 15 }),
  openInDesktopApp: withoutKeys("appLinks.openInApp", AppWindow, { noteMenu: 16 }),
  noteHistory: withoutKeys("history.menu", History, { noteMenu: 23 }),
  deleteNote: withoutKeys("blockMenu.delete", Trash2, { noteMenu: 26 }),
} satisfies Readonly<Record<string, CommandRow>>

export type CommandId = keyof typeof commandTable

/** The commands whose rows are of this type. */
type IdsOf<Row extends CommandRow> = {
  [Id in CommandId]: (typeof commandTable)[Id] extends Row ? Id : never
}[CommandId]

export type AppCommandId = IdsOf<AppCommandRow>
export type HandledCommandId = IdsOf<HandledCommandRow>
export type SelectionCommandId = IdsOf<SelectionCommandRow>

export const commandRows = Object.entries(commandTable) as [CommandId, CommandRow][]

export const appCommandRows = commandRows.filter(
  (entry): entry is [AppCommandId, AppCommandRow] => "inApp" in entry[1],
)

export const handledCommandRows = commandRows.filter(
  (entry): entry is [HandledCommandId, HandledCommandRow] => "handled" in entry[1],
)
