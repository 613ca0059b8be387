/** The effects of all commands. Their names, keys and menus are in `commandTable`. */
import { openSearchDialog, toggleSearchDialog } from "#collections/search/searchDialogStore.ts"
import {
  openHistoryDialog,
  openMergePicker,
  templateSwitch,
} from "#core/navigation/dialogs/dialogStores.ts"
import { type AppCommandId, commandTable } from "#core/navigation/keys/commandTable.ts"
import {
  appLinksAvailable,
  copyNoteAppLink,
  copyNoteWebLink,
  handOffAvailable,
  openInDesktopApp,
} from "#core/navigation/links/linkSharing.ts"
import { currentNote, mainNoteId } from "#core/navigation/notes/currentNote.ts"
import {
  dailyNoteDay,
  journalDayHref,
  journalNotes,
  routeDay,
} from "#core/navigation/notes/journalDays.ts"
import { relatedNotesOn } from "#core/navigation/notes/relatedNotes.ts"
import { openKnowledgeTree } from "#core/navigation/notes/viewPreferences.ts"
import { getRouter, navigateToHref } from "#core/navigation/routes/router.ts"
import { isObjectPath } from "#core/navigation/routes/routes.ts"
import { focusedSide } from "#core/navigation/tabs/focusSide.ts"
import { closeOtherMainTabs } from "#core/navigation/tabs/mainTabs.ts"
import {
  activePanelTab,
  closeOtherPanelTabs,
  closePanelOnPhoneWeb,
  makeColumnsEven,
  openPanelTool,
  panelPaneKey,
  panelStore,
  togglePanel,
} from "#core/navigation/tabs/panel.ts"
import type { Side } from "#core/navigation/tabs/tabList.ts"
import { closeActiveTab, togglePinTab } from "#core/navigation/tabs/tabMoves.ts"
import { toggleZen } from "#core/navigation/tabs/zen.ts"
import {
  isDark,
  isHighContrast,
  toggleDarkMode,
  toggleHighContrast,
} from "#core/navigation/theme/themeStore.ts"
import { toggleFavoriteObject } from "#data/objects/favorites.ts"
import { noteLayoutOf } from "#data/objects/noteLayouts.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import {
  arePropertiesCollapsed,
  editorPrefsStore,
  setPropertiesToggled,
  toggleWideLayout,
} from "#data/prefs/editorPrefs.ts"
import { trashUndoably, trashWithNotice } from "#data/undo/trash.ts"
import { exportNote } from "#exports/exportNote.ts"
import { openFlyMode } from "#graph/view/openFlyMode.ts"
import type { ObjectPart } from "#model/blocks/block.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { hasIteration, hasNotes, hasParts } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { iterationDays, toggleDay } from "#model/objects/propertyValues.ts"
import { offersMerge } from "#model/snapshots/mergePlan.ts"
import { setGraphCenter } from "#model/store/graphCenter.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { convertCurrentToTasks } from "#objects/convert/convertToTasks.ts"
import { openNewNote } from "#objects/newNote/newNoteState.ts"
import { toggleNoteLayout } from "#objects/page/NoteLayoutMenu.tsx"
import { openToday } from "#objects/page/pageCaret.ts"
import { openRating, ratingColumns } from "#objects/rating/ratedObject.ts"
import { saveBlockTemplateFromCurrent } from "#objects/templates/blockTemplateDraft.ts"
import { openPartAndEdit } from "#outline/commands/partPanes.ts"
import { runOutlineCommand } from "#outline/commands/runOutlineCommand.ts"
import { openFindBar } from "#outline/find/findState.ts"
import { openPrintDialog } from "#print/printDialogStore.ts"
import type { OverlayName } from "#shared/lib/overlays.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { openQuickAdd } from "#tasks/quickAdd/quickAddStore.ts"
import { isSidebarOpen, toggleSidebarEvent } from "../frame/sidebar/sidebarState.ts"

/** The note and pane on which a command acts. */
interface CommandSubject {
  readonly side: Side
  /** Null if the command isn't meant for an outline. */
  readonly pane: string | null
  /** Null if no note is shown. */
  readonly note: ObjectRecord | null
}

interface Command {
  /** Returns false if there is nothing to act on; a key may then have another effect. */
  readonly run: (subject: CommandSubject) => unknown
  /** Replaces `run` in the search palette. */
  readonly runFromPalette?: (subject: CommandSubject) => unknown
  /** Whether the command makes sense for the note at all. */
  readonly fits?: (note: ObjectRecord) => boolean
  /** The reason why the command can't be run on the note now; null if it can. */
  readonly hindrance?: (note: ObjectRecord) => MessageKey | null
  /** Whether the other name of the command holds: what it switches is on, or it does more than one sees. */
  readonly isOn?: (subject: CommandSubject) => boolean
  /**
   * The command doesn't run while one of these popups is open, where its keys have another meaning.
   * By default that is only an alert.
   */
  readonly notUnder?: readonly OverlayName[]
  /** Whether the command runs again and again while its keys are held. */
  readonly repeats?: true
}

const onNote = (
  run: (note: ObjectRecord) => unknown,
  fits: (note: ObjectRecord) => boolean = () => true,
): Command => ({ fits, run: ({ note }) => note !== null && fits(note) && run(note) })

const go = (href: string): Command => ({ run: () => navigateToHref(href) })

/**
 * By the next frame the palette has given the focus back, and the key that called the command can't
 * reach the new dialog.
 */
const inNextFrame = (run: () => unknown): void => void requestAnimationFrame(run)

// The page

const isPanelSide = (side: Side): boolean => side === "panel" && panelStore.getState().open

const openGraph = (): void => {
  const { open, active } = panelStore.getState()
  const noteId = mainNoteId()
  if (!open || active !== "graph") openPanelTool("graph")
  else if (noteId) setGraphCenter(noteId)
}

const goByDays = (distance: number): boolean => {
  const state = outlineStore.getState()
  const { objectId, objects } = state
  const today = todayString()
  const shown = objectId ? dailyNoteDay(objects.get(objectId)) : null
  const day = routeDay(getRouter().state.location.pathname, shown, today)
  if (!day) return false
  const target = addDays(day, distance)
  const noteId = journalNotes(state).get(target)
  navigateToHref(journalDayHref(target, today, noteId))
  return true
}

// The note

/**
 * The note and the pane in which to write a part of it. On a page of the journal the commands for
 * parts do nothing.
 */
const partTarget = (side: Side): { readonly id: string; readonly pane: string } | null => {
  if (isPanelSide(side)) {
    const tab = activePanelTab(panelStore.getState())
    return tab ? { id: tab.objectId, pane: panelPaneKey(tab.id) } : null
  }
  const { objectId } = outlineStore.getState()
  const isShown = objectId !== null && isObjectPath(getRouter().state.location.pathname)
  return isShown ? { id: objectId, pane: "main" } : null
}

const writePart = (part: ObjectPart): Command => ({
  run: ({ side }) => {
    const target = partTarget(side)
    const object = target && outlineStore.getState().objects.get(target.id)
    if (!object || !isLive(object) || !hasParts(object.objectClassId)) return false
    // On a phone the panel would cover the text.
    if (target.pane === "main") closePanelOnPhoneWeb()
    return openPartAndEdit(target.pane, object.id, part)
  },
})

const markIteration = ({ id, properties }: ObjectRecord): void => {
  const days = iterationDays(properties)
  const next = toggleDay(days, todayString())
  const iteration = next.length ? next : undefined
  updateObjectFields(id, { properties: { iteration } }).then(written => {
    if (!written) return
    const isAdded = next.length > days.length
    showToast(translate(isAdded ? "singleKeys.iterationAdded" : "singleKeys.iterationRemoved"))
  }, showSaveFailure)
}

const toggleProperties = (object: ObjectRecord): void =>
  setPropertiesToggled(object.id, !arePropertiesCollapsed(editorPrefsStore.getState(), object))

/** Whether only a branch of the note is shown. */
const isZoomed = ({ side, pane }: CommandSubject): boolean => {
  const tab = isPanelSide(side) ? activePanelTab(panelStore.getState()) : null
  const shown = pane ?? (tab ? panelPaneKey(tab.id) : "main")
  return Boolean(outlineStore.getState().panes.get(shown)?.scope)
}

const findInSomeNote = (side: Side): void => {
  const isOpen = openFindBar(side, true) || openFindBar(side === "main" ? "panel" : "main", true)
  if (!isOpen) showToast(translate("noteFind.notHere"))
}

const throwAway = async ({ id, objectClassId }: ObjectRecord): Promise<void> => {
  // The journal still shows the day, so a message has to say that its note was deleted.
  if (objectClassId === classIds.dailyNote) return trashWithNotice(id)
  await trashUndoably(id)
  if (objectClassId === classIds.database) showToast(translate("database.trashed"))
}

/** While a note is shown that can be searched, the browser's own search must not open. */
export const popupsAboveFind: readonly OverlayName[] = [
  "dialog",
  "alertdialog",
  "menu",
  "visualizationFullscreen",
]

export const commands: Readonly<Record<AppCommandId, Command>> = {
  foldAll: { run: ({ pane }) => pane !== null && runOutlineCommand("foldAll", pane) },

  search: { run: toggleSearchDialog },
  findInNote: { run: ({ side }) => openFindBar(side), notUnder: popupsAboveFind },
  replaceInNote: {
    run: ({ side }) => openFindBar(side, true),
    runFromPalette: ({ side }) => inNextFrame(() => findInSomeNote(side)),
    notUnder: popupsAboveFind,
  },
  tree: { run: () => openKnowledgeTree(false), repeats: true },
  treeFullscreen: { run: () => openKnowledgeTree(true), repeats: true },
  zen: { run: ({ side }) => toggleZen(side), repeats: true },
  closeTabAnywhere: { run: ({ side }) => closeActiveTab(side), repeats: true },

  pageSearch: { run: openSearchDialog },
  pageNew: { run: () => void (openNewNote() || openSearchDialog()) },
  pageTask: { run: openQuickAdd },
  pageHelp: go("/shortcuts"),
  pageSidebar: {
    run: () => void window.dispatchEvent(new Event(toggleSidebarEvent)),
    isOn: isSidebarOpen,
  },
  pagePanel: { run: togglePanel },
  pageZen: { run: ({ side }) => toggleZen(side) },
  pageTree: {
    run: () => openKnowledgeTree(false),
    // Opens the view that the user chose last, while the key always opens the map.
    runFromPalette: () => openPanelTool("tree"),
  },
  pageTreeFull: { run: () => openKnowledgeTree(true) },
  pageGraph: { run: openGraph },
  pageRelated: { run: () => relatedNotesOn() && openPanelTool("related") },
  pageWide: { run: toggleWideLayout },
  pageTheme: { run: toggleDarkMode, isOn: isDark },
  highContrast: { run: toggleHighContrast, isOn: isHighContrast },
  evenColumns: { run: makeColumnsEven },
  pageClose: {
    run: ({ side }) => closeActiveTab(side),
    runFromPalette: () => closeActiveTab("main"),
  },
  pageCloseOthers: {
    run: ({ side }) => (isPanelSide(side) ? closeOtherPanelTabs() : closeOtherMainTabs()),
  },
  pagePin: { run: ({ side }) => togglePinTab(side) },
  pagePrevDay: { run: () => goByDays(-1) },
  pageNextDay: { run: () => goByDays(1) },

  pagePart1: writePart("notes"),
  pagePart2: writePart("agency"),
  pagePart3: writePart("reference"),
  pageStar: onNote(({ id }) => toggleFavoriteObject(id).catch(showSaveFailure)),
  pageProps: onNote(toggleProperties),
  pageIteration: onNote(markIteration, ({ objectClassId }) => hasIteration(objectClassId)),
  pageRate: onNote(
    ({ id }) => inNextFrame(() => openRating(id)),
    ({ objectClassId }) => ratingColumns(objectClassId).length > 0,
  ),
  pageMerge: onNote(({ id }) => inNextFrame(() => openMergePicker(id)), offersMerge),
  changeTemplate: onNote(
    ({ id }) => templateSwitch.open(id),
    ({ objectClassId }) => hasNotes(objectClassId),
  ),
  tidyHeadings: {
    ...onNote(
      async ({ id }) => (await import("./tidyHeadings.ts")).tidyHeadings(id),
      ({ objectClassId }) => hasParts(objectClassId),
    ),
    hindrance: ({ id }) =>
      noteLayoutOf(id) === "document" ? "tidyHeadings.outlineOnlyShort" : null,
  },
  noteLayout: {
    ...onNote(({ id }) => toggleNoteLayout(id)),
    isOn: ({ note }) => noteLayoutOf(note?.id ?? "") === "document",
  },
  copyNoteLink: { ...onNote(({ id }) => copyNoteWebLink(id)), notUnder: [] },
  copyAppLink: onNote(({ id }) => copyNoteAppLink(id), appLinksAvailable),
  openInDesktopApp: onNote(({ id }) => openInDesktopApp(id), handOffAvailable),
  noteHistory: onNote(({ id }) => openHistoryDialog(id)),
  exportNote: { ...onNote(({ id }) => exportNote(id)), isOn: isZoomed },
  printNote: { ...onNote(({ id }) => openPrintDialog(id)), notUnder: [] },
  deleteNote: onNote(note => throwAway(note).catch(toastFailure)),

  convertToTasks: { run: convertCurrentToTasks },
  saveBlockTemplate: { run: saveBlockTemplateFromCurrent },

  goJournal: { ...go("/journal"), runFromPalette: openToday },
  goAll: go("/notes"),
  goGraph: go("/graph"),
  goTrash: go("/trash"),
  goRecent: go("/notes?v=recent"),
  shortcuts: go("/shortcuts"),
  openTasks: go("/tasks"),
  openTemplates: go("/templates"),
  graphFly: { run: openFlyMode },
}

export const isAppCommand = (id: string): id is AppCommandId => Object.hasOwn(commands, id)

/** The side, pane and note that the user is working with. */
export const subjectInView = (pane: string | null = null): CommandSubject => {
  const side = focusedSide()
  return { side, pane, note: currentNote(side) }
}

/**
 * Runs the command, and tells the user if there is nothing to act on. False if neither was
 * possible.
 */
export const runOrTell = (
  id: AppCommandId,
  subject: CommandSubject,
  run = commands[id].run,
): boolean => {
  if (run(subject) !== false) return true
  const { missing } = commandTable[id]
  if (missing) showToast(translate(missing))
  return missing !== undefined
}
