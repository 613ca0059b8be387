/**
 * Every keyboard shortcut, in the order in which keys are matched and the shortcuts page lists them.
 * Several share keys; whoever receives the key decides by what is selected or being edited.
 */
import type { MessageKey } from "#model/i18n/messages.ts"
import type { MessageParams } from "#model/i18n/translate.ts"

/** The layer of keys that a single-key command belongs to. */
export type ShortcutLayer = "selection" | "page"

/**
 * Four fields are required and the rest are optional marks. The registry takes out `group`,
 * `label`, `labelParams` and `context` to translate them, and passes everything else on as it
 * stands, so a field added here also turns up in each ShortcutEntry. It does not choose between
 * `keys`, `windows` and `app` either: an entry carries whichever of the three lists its row has,
 * and its reader has to pick.
 */
export interface ShortcutRow {
  /**
   * A message key, not a text, because the table is built once on loading while the language may
   * change later. The rows of one group need not stand together: those of
   * "registry.outlineStructure" come in several stretches with other groups between them.
   */
  readonly group: MessageKey
  /**
   * Not unique, so it cannot identify a row: "registry.headingValue" labels six of them, for the
   * table's text commands as well as the single keys. Only the id tells two rows apart.
   */
  readonly label: MessageKey
  /**
   * Fixed values to fill into the label, and into the context too, since the registry hands the
   * same params to both. A value that must itself be translated or that depends on the keyboard
   * cannot stand here, as it would be frozen on loading; `textParams` in the registry supplies it
   * and wins over an equal name. Thus pagePart2 brings its own `v0`, while pagePart1 has none and
   * receives a translated one.
   */
  readonly labelParams?: MessageParams
  /**
   * Parts joined by "+": modifiers, then the key by its physical code or by the character that it
   * types. "Mod" is the command key on a Mac and Ctrl elsewhere. Two texts with a blank between are
   * pressed one after the other.
   */
  readonly keys: readonly string[]
  /** Instead of `keys` on keyboards without a command key; an empty list for no shortcut. */
  readonly windows?: readonly string[]
  /** Instead of `keys` in the desktop shell on a Mac. */
  readonly app?: readonly string[]
  /**
   * Tells the reader where the shortcut works; the registry only translates it and tests nothing
   * by it. For closeTabAnywhere in the desktop shell on a Mac, the registry puts another text in
   * its place, because the keys in `app` differ there.
   */
  readonly context: MessageKey
  /** The outline runs the command on the current block or selection. */
  readonly handled?: boolean
  /** A single key, pressed while nothing is being edited. */
  readonly where?: ShortcutLayer | "both"
  /**
   * Set on every row whose text in `keys` has a blank in it, and to be set together with it. The
   * blank and the list mean different things: ["KeyG KeyJ"] is one shortcut of two presses,
   * whereas ["Mod+Shift+KeyZ", "Mod+KeyY"] names two combinations, each complete in itself.
   */
  readonly sequence?: boolean
  /** Of the desktop shell's own. */
  readonly appOnly?: boolean
  /** Listed only while this part of the application is switched on. */
  readonly feature?: "related"
}

/**
 * Partial over the whole row, so it admits the four required fields as well. As `inGroup` spreads
 * it last, a `keys` or `context` given here would replace the one passed by position.
 */
type More = Partial<ShortcutRow>

/** The entries of one group: label, keys, context and whatever else differs. */
const inGroup =
  (group: MessageKey) =>
  (
    label: MessageKey,
    keys: string | readonly string[],
    context: MessageKey,
    more?: More,
  ): ShortcutRow => ({
    group,
    label,
    keys: typeof keys === "string" ? [keys] : keys,
    context,
    ...more,
  })

/**
 * Each of these constants is `inGroup` with its group already filled in, and sets nothing else:
 * marks such as `handled` or `windows` have to be given row by row. A group with a single row
 * needs no constant, as the search entry shows by calling `inGroup` directly.
 */
const structure = inGroup("registry.outlineStructure")
/**
 * Its rows overlap on purpose of context, not of keys: "Escape" belongs to both escape and
 * listClear, and "Mod+KeyA" to both listSelectAll and all. Finding a row by its keys alone is
 * therefore not enough.
 */
const moving = inGroup("registry.selectionAndMovement")
/**
 * The most mixed group: zooming and following links are marked `handled`, the shortcuts page is a
 * sequence, and the tree's rows are bare keys without `where`. Nothing about how a key is treated
 * can be concluded from this group.
 */
const navigation = inGroup("registry.navigationAndPanels")
/**
 * Nearly all keys here are physical codes such as "KeyB", but inlineCodeSelection has the
 * character "`", which sits on different keys in different keyboard layouts. Code that reads these
 * lists has to cope with both forms.
 */
const format = inGroup("formatToolbar.textFormatting")
/**
 * The "@" of mention is a typed character, and on many layouts it needs a modifier that the row
 * does not name. Mod+KeyK of link is also the key of search; their contexts divide it by whether
 * text is selected.
 */
const links = inGroup("backlinks.link")
const clipboard = inGroup("registry.undoAndClipboard")
/**
 * "Shift" and "Alt" stand alone in this group as the keys themselves, while in other rows they are
 * modifiers before a key. Splitting "Alt" at "+" gives one part, which must count as the key.
 */
const flying = inGroup("graphFly.group")

/** Single keys all have the same context. */
const onSelection = (label: MessageKey, key: string, more?: More): ShortcutRow =>
  inGroup("singleKeys.groupSelection")(label, key, "singleKeys.ctxSelection", {
    where: "selection",
    ...more,
  })

/**
 * The layer matters because both layers use some of the same keys: "KeyK" is selPrev on a
 * selection and pageTree on the page, and "Digit2" is styleH2 or pagePart2. `more` adds to the
 * layer unless it names `where` itself, so pageRelated ends up with where "page" and feature
 * "related".
 */
const onPage = (label: MessageKey, key: string, more?: More): ShortcutRow =>
  inGroup("singleKeys.groupPage")(label, key, "singleKeys.ctxPage", { where: "page", ...more })

/**
 * Every sequence in the table starts with "KeyG", and no row has plain "KeyG" as a single key.
 * Giving it to a single-key command would make the first press ambiguous. The second key may well
 * have a meaning of its own, as "KeyJ" does in selNext. No `where` is set, so these rows belong to
 * neither layer.
 */
const goTo = (label: MessageKey, keys: string): ShortcutRow =>
  inGroup("singleKeys.groupGo")(label, keys, "singleKeys.ctxGo", { sequence: true })

/**
 * The two marks act separately. `appOnly` makes the registry leave the row out in a browser, and
 * the empty `windows` leaves it without keys where there is no command key. In the shell on such a
 * keyboard the registry still returns the entry, with that empty list, so whoever lists entries
 * has to expect it. Some keys recur elsewhere: "Mod+Comma" is also zoomOut, and "Mod+KeyF" also
 * findInNote.
 */
const inDesktop = (label: MessageKey, keys: readonly string[], context: MessageKey): ShortcutRow =>
  inGroup("desktopApp.group")(label, keys, context, { windows: [], appOnly: true })

/**
 * For rows that need no other mark. `inGroup` spreads it into a new row each time, so the rows do
 * not share this object. Rows that also need `windows` write `handled: true` out, since there is
 * room for one `more` only.
 */
const handled = { handled: true }
/**
 * Gives the number shown in the label: level(2) becomes { labelParams: { v0: 2 } }. It does not
 * follow from the digit pressed, as heading2 also answers to "Mod+Alt+Digit1".
 */
const level = (v0: number) => ({ labelParams: { v0 } })

/**
 * `Object.entries` in the registry keeps the order written here only while the ids are not whole
 * numbers; an id such as "2" would move to the front. A new row therefore needs a worded id and a
 * considered place, above all when it shares keys with another.
 */
export const shortcutTable = {
  collapse: structure(
    "registry.collapseBlock",
    "Mod+ArrowUp",
    "registry.editingABlockOrSelectingBlocksWith",
    handled,
  ),
  expand: structure(
    "registry.expandBlock",
    "Mod+ArrowDown",
    "registry.editingABlockOrSelectingBlocksWith2",
    handled,
  ),
  toggleFold: structure(
    "registry.toggleBlockCollapse",
    "Mod+Semicolon",
    "registry.currentOrSelectedBlocksNoChangeIf",
    handled,
  ),
  foldAll: structure("registry.expandOrCollapseAll", "Shift+KeyF", "singleKeys.ctxPage", {
    where: "both",
  }),
  zoomIn: navigation(
    "registry.zoomIntoBlock",
    ["Mod+Period", "Mod+Shift+Period"],
    "registry.currentEditingBlockOrSelectionEndpointAvoids",
    { handled: true, windows: ["Ctrl+Alt+Period"] },
  ),
  zoomOut: navigation("registry.zoomOutOneLevel", "Mod+Comma", "registry.currentOutlinePane", {
    handled: true,
    windows: ["Ctrl+Alt+Comma"],
  }),
  moveUp: moving(
    "registry.moveBlockUp",
    ["Mod+Shift+ArrowUp", "Alt+Shift+ArrowUp"],
    "registry.currentBlockOrConsecutiveSiblingsLegacyShortcuts",
    { handled: true, windows: ["Alt+Shift+ArrowUp"] },
  ),
  moveDown: moving(
    "registry.moveBlockDown",
    ["Mod+Shift+ArrowDown", "Alt+Shift+ArrowDown"],
    "registry.currentBlockOrConsecutiveSiblingsLegacyShortcuts",
    { handled: true, windows: ["Alt+Shift+ArrowDown"] },
  ),
  selectAll: moving(
    "registry.selectAllBlocksInScope",
    "Mod+Shift+KeyA",
    "registry.selectsVisibleBlocksInThisPaneCollapsed",
    handled,
  ),
  followLink: navigation("registry.followLink", "Mod+KeyO", "registry.followLinkContext", handled),
  followLinkRight: navigation(
    "registry.followLinkRight",
    "Mod+Shift+KeyO",
    "registry.followLinkContext",
    handled,
  ),
  shortcuts: navigation(
    "searchDialog.openKeyboardShortcuts",
    "KeyG KeyS",
    "registry.outsideTextInputsAlsoAvailableFromThe",
    { sequence: true },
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

  printNote: navigation("print.menu", "Mod+KeyP", "print.context"),
  copyNoteLink: navigation("appLinks.copyLink", "Mod+Shift+KeyL", "appLinks.copyLinkContext"),
  findInNote: navigation("noteFind.find", "Mod+KeyF", "noteFind.shortcutContext"),
  replaceInNote: navigation("noteFind.menu", "Mod+Alt+KeyF", "noteFind.shortcutContext", {
    windows: ["Ctrl+KeyH"],
  }),
  search: inGroup("appSidebar.search")(
    "searchDialog.searchObjectsBlocksAndCommands",
    "Mod+KeyK",
    "registry.withoutATextSelectionSelectsEnterOpens",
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
  tree: navigation(
    "registry.openKnowledgeTree",
    "Ctrl+KeyM",
    "registry.anywhereIncludingWhileEditing",
  ),
  treeFullscreen: navigation(
    "registry.openKnowledgeTreeFullscreen",
    "Ctrl+Shift+KeyM",
    "registry.anywhereIncludingWhileEditing",
    { windows: ["Ctrl+Alt+KeyM"] },
  ),
  zen: navigation(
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
  graphFly: flying("graphFly.toggle", "KeyF", "graphFly.toggleContext"),
  graphFlyMove: flying("graphFly.move", ["KeyW", "KeyA", "KeyS", "KeyD"], "graphFly.inFly"),
  graphFlyUpDown: flying("graphFly.upDown", ["Space", "Shift"], "graphFly.inFly"),
  graphFlyLook: flying(
    "graphFly.look",
    ["ArrowUp", "ArrowDown", "ArrowLeft", "ArrowRight"],
    "graphFly.inFly",
  ),
  graphFlyBoost: flying("graphFly.boost", "Alt", "graphFly.inFly"),
  closeTabAnywhere: navigation("singleKeys.closeTab", "Ctrl+KeyW", "singleKeys.closeAnywhere", {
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
  pageHelp: onPage("searchDialog.openKeyboardShortcuts", "Shift+Slash"),
  pageSidebar: onPage("registry.toggleSidebar", "BracketLeft"),
  pagePanel: onPage("singleKeys.togglePanel", "BracketRight"),
  pageZen: onPage("registry.toggleZenMode", "Backslash"),
  pagePart1: onPage("singleKeys.part", "Digit1"),
  pagePart2: onPage("singleKeys.part", "Digit2", { labelParams: { v0: "agency" } }),
  pagePart3: onPage("singleKeys.part", "Digit3", { labelParams: { v0: "reference" } }),
  pageTree: onPage("registry.openKnowledgeTree", "KeyK"),
  pageTreeFull: onPage("registry.openKnowledgeTreeFullscreen", "Shift+KeyK"),
  pageGraph: onPage("singleKeys.noteGraph", "KeyL"),
  pageRelated: onPage("singleKeys.related", "KeyR", { feature: "related" }),
  pageStar: onPage("singleKeys.favorite", "KeyS"),
  pagePin: onPage("singleKeys.pinTab", "Shift+KeyP"),
  pageRate: onPage("singleKeys.rate", "KeyM"),
  pageMerge: onPage("merge.menu", "Shift+KeyM"),
  pageIteration: onPage("singleKeys.iteration", "KeyI"),
  pageProps: onPage("singleKeys.properties", "KeyP"),
  pageWide: onPage("singleKeys.wide", "KeyW"),
  pageNew: onPage("singleKeys.newNote", "KeyN"),
  pageTask: onPage("tasks.quickAdd", "KeyT"),
  pageTheme: onPage("singleKeys.theme", "KeyA"),
  pageClose: onPage("singleKeys.closeTab", "KeyX"),
  pageCloseOthers: onPage("singleKeys.closeOthers", "Shift+KeyX"),
  pagePrevDay: onPage("singleKeys.prevDay", "Comma"),
  pageNextDay: onPage("singleKeys.nextDay", "Period"),

  goJournal: goTo("singleKeys.goJournal", "KeyG KeyJ"),
  goAll: goTo("singleKeys.goAll", "KeyG KeyA"),
  goGraph: goTo("singleKeys.goGraph", "KeyG KeyG"),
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
} satisfies Readonly<Record<string, ShortcutRow>>

/**
 * Derived from the table, so a new row extends it by itself. This works because the table uses
 * `satisfies`; annotated as a Record<string, ShortcutRow>, it would make this type plain string,
 * and a misspelt id in the registry's special cases would no longer fail to compile.
 */
export type ShortcutId = keyof typeof shortcutTable
