/** What single keys do to the page and to the note in view. */

import { openSearchDialog } from "#collections/search/searchDialogStore.ts"
import { openMergePicker } from "#core/navigation/dialogs/dialogStores.ts"
import type { ShortcutId } from "#core/navigation/keys/shortcutTable.ts"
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
import type { Side } from "#core/navigation/tabs/focusSide.ts"
import { closeOtherMainTabs } from "#core/navigation/tabs/mainTabs.ts"
import {
  activePanelTab,
  closeOtherPanelTabs,
  closePanelOnPhoneWeb,
  openPanelTool,
  panelPaneKey,
  panelStore,
  togglePanel,
} from "#core/navigation/tabs/panel.ts"
import { closeActiveTab, togglePinTab } from "#core/navigation/tabs/tabMoves.ts"
import { toggleZen } from "#core/navigation/tabs/zen.ts"
import { toggleDarkMode } from "#core/navigation/theme/themeStore.ts"
import { toggleFavoriteObject } from "#data/objects/favorites.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import {
  arePropertiesCollapsed,
  editorPrefsStore,
  setPropertiesToggled,
  toggleWideLayout,
} from "#data/prefs/editorPrefs.ts"
import type { ObjectPart } from "#model/blocks/block.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { hasIteration, hasParts } from "#model/objects/classRegistry.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { iterationDays, toggleDay } from "#model/objects/propertyValues.ts"
import { offersMerge } from "#model/snapshots/mergePlan.ts"
import { setGraphCenter } from "#model/store/graphCenter.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { openNewNote } from "#objects/newNote/newNoteState.ts"
import { openRating } from "#objects/rating/ratedObject.ts"
import { openPartAndEdit } from "#outline/commands/partPanes.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { openQuickAdd } from "#tasks/quickAdd/quickAddStore.ts"
import { toggleSidebarEvent } from "../frame/sidebar/sidebarState.ts"

/** False leaves the key to others. */
type PageCommand = (side: Side) => boolean

/**
 * Wraps an action whose key counts as used whatever the action returns. Commands that may leave
 * the key to others are written without it and return their own boolean.
 */
const always =
  (run: (side: Side) => unknown): PageCommand =>
  side => {
    run(side)
    return true
  }

/**
 * The side alone isn't enough: it can still say panel while the panel is closed, and the key then
 * means the main area.
 */
const isPanelSide = (side: Side): boolean => side === "panel" && panelStore.getState().open

/**
 * The first press brings up the graph tool. Pressed again while the graph is the active tool of an
 * open panel, it centres the graph on the note of the main area, or does nothing if there is none.
 */
const openGraph = (): void => {
  const { open, active } = panelStore.getState()
  const noteId = mainNoteId()
  if (!open || active !== "graph") openPanelTool("graph")
  else if (noteId) setGraphCenter(noteId)
}

/** The note and the pane that a part of it is written in; a journal page has no such keys. */
const partTarget = (side: Side): { readonly id: string; readonly pane: string } | null => {
  // An open panel without an active tab gives null. The key doesn't fall back to the note in the
  // main area, since the user is working in the panel.
  if (isPanelSide(side)) {
    const tab = activePanelTab(panelStore.getState())
    return tab ? { id: tab.objectId, pane: panelPaneKey(tab.id) } : null
  }
  // The store's objectId doesn't prove that the object is in view, so the path has to be that of
  // an object as well. On other pages the result is null and writePart leaves the key alone.
  const { objectId } = outlineStore.getState()
  const isShown = objectId !== null && isObjectPath(getRouter().state.location.pathname)
  return isShown ? { id: objectId, pane: "main" } : null
}

/**
 * Builds the command for one part of a note. It returns false before anything has changed if there
 * is no target, the object isn't loaded or no longer live, or its class has no parts.
 */
const writePart =
  (part: ObjectPart): PageCommand =>
  side => {
    const target = partTarget(side)
    const object = target && outlineStore.getState().objects.get(target.id)
    if (!object || !isLive(object) || !hasParts(object.objectClassId)) return false
    // The panel would cover what is written.
    if (target.pane === "main") closePanelOnPhoneWeb()
    // Not awaited, because the caller needs to know at once whether the key was used.
    void openPartAndEdit(target.pane, object.id, part)
    return true
  }

/**
 * Adds today to the note's iteration days or takes it out again. True means that the change was
 * started, not that it was saved: the message comes only after the write has reported success, and
 * a failure goes to showSaveFailure.
 */
const markIteration = (side: Side): boolean => {
  const note = currentNote(side)
  if (!note || !hasIteration(note.objectClassId)) return false
  const days = iterationDays(note.properties)
  const next = toggleDay(days, todayString())
  // When today was the only day, the toggled list is empty and the property is passed as undefined
  // instead of an empty list.
  const iteration = next.length ? next : undefined
  updateObjectFields(note.id, { properties: { iteration } }).then(written => {
    if (!written) return
    // Toggling changes the length by one, so comparing lengths tells the direction: from 3 days to
    // 4 is added, from 3 to 2 is removed.
    const isAdded = next.length > days.length
    showToast(translate(isAdded ? "singleKeys.iterationAdded" : "singleKeys.iterationRemoved"))
  }, showSaveFailure)
  return true
}

/** The key that asked must not act on the dialog. */
const inNextFrame = (run: () => void): true => {
  requestAnimationFrame(run)
  return true
}

/**
 * The note is looked up inside the frame, so it is the one that is current when the dialog opens.
 * A missing note and a refusal by openRating end in the same message.
 */
const rateNote: PageCommand = side =>
  inNextFrame(() => {
    const note = currentNote(side)
    if (!note || !openRating(note.id)) showToast(translate("singleKeys.nothingToRate"))
  })

/**
 * Works like rateNote, but asks offersMerge first, so the picker opens only for a note that can be
 * merged.
 */
const mergeCurrentObject: PageCommand = side =>
  inNextFrame(() => {
    const note = currentNote(side)
    if (note && offersMerge(note)) openMergePicker(note.id)
    else showToast(translate("merge.nothingToMerge"))
  })

/**
 * Moves from the day in view to one that lies the given number of days away: from the 10th, a
 * distance of -1 leads to the 9th. Where the path and the shown note yield no day, it returns
 * false and the key is left to others.
 */
const goByDays = (distance: number): boolean => {
  const state = outlineStore.getState()
  const { objectId, objects } = state
  const today = todayString()
  const shown = objectId ? dailyNoteDay(objects.get(objectId)) : null
  const day = routeDay(getRouter().state.location.pathname, shown, today)
  if (!day) return false
  const target = addDays(day, distance)
  // Undefined when that day has no note yet. The link is built either way, so days without a note
  // can be reached too.
  const noteId = journalNotes(state).get(target)
  navigateToHref(journalDayHref(target, today, noteId))
  return true
}

/**
 * Partial, because not every shortcut is a command of the page. runPageCommand checks for an own
 * entry first, so an unlisted id, or an inherited name such as toString, returns false instead of
 * being called.
 */
const pageCommands: Readonly<Partial<Record<ShortcutId, PageCommand>>> = {
  pageSearch: always(openSearchDialog),
  pageNew: always(() => openNewNote() || openSearchDialog()),
  pageTask: always(openQuickAdd),
  pageHelp: always(() => navigateToHref("/shortcuts")),
  pageSidebar: always(() => window.dispatchEvent(new Event(toggleSidebarEvent))),
  pagePanel: always(togglePanel),
  pageZen: always(toggleZen),
  pageTree: always(() => openKnowledgeTree(false)),
  pageTreeFull: always(() => openKnowledgeTree(true)),
  pageGraph: always(openGraph),
  // Not wrapped in always: with related notes switched off, the key has to stay free for others.
  pageRelated: () => {
    if (!relatedNotesOn()) return false
    openPanelTool("related")
    return true
  },
  pageWide: always(toggleWideLayout),
  pageTheme: always(toggleDarkMode),
  pageClose: always(closeActiveTab),
  pageCloseOthers: always(side =>
    isPanelSide(side) ? closeOtherPanelTabs() : closeOtherMainTabs(),
  ),
  pagePin: always(togglePinTab),
  pagePart1: writePart("notes"),
  pagePart2: writePart("agency"),
  pagePart3: writePart("reference"),
  // Used if there is a note, without waiting for the change to be stored. A failure is shown later
  // by showSaveFailure.
  pageStar: side => {
    const note = currentNote(side)
    if (note) toggleFavoriteObject(note.id).catch(showSaveFailure)
    return note !== null
  },
  pageProps: side => {
    const note = currentNote(side)
    if (!note) return false
    // Starts from the state that this note has now and stores its opposite, so each press flips
    // what the user sees for this note alone.
    const isCollapsed = arePropertiesCollapsed(editorPrefsStore.getState(), note.id)
    setPropertiesToggled(note.id, !isCollapsed)
    return true
  },
  pageRate: rateNote,
  pageMerge: mergeCurrentObject,
  pageIteration: markIteration,
  pagePrevDay: () => goByDays(-1),
  pageNextDay: () => goByDays(1),
}

/** Answers whether there was anything to do. */
export const runPageCommand = (id: string, side: Side): boolean =>
  Object.hasOwn(pageCommands, id) && pageCommands[id as ShortcutId]!(side)

/** The places that two keys lead to, by the id of their shortcut. */
const goTargets: Readonly<Partial<Record<ShortcutId, string>>> = {
  goJournal: "/journal",
  goAll: "/notes",
  goGraph: "/graph",
  goTrash: "/trash",
  shortcuts: "/shortcuts",
  goRecent: "/notes?v=recent",
}

/**
 * The counterpart of runPageCommand for targets that are plain paths. It needs no side, and it too
 * returns false for an id without an entry of its own.
 */
export const runGoCommand = (id: string): boolean => {
  const target = Object.hasOwn(goTargets, id) ? goTargets[id as ShortcutId]! : null
  if (!target) return false
  navigateToHref(target)
  return true
}
