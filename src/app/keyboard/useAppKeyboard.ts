/** The keys of the application that no editor, menu or dialog has taken. */
import { useEffect } from "react"
import { toggleSearchDialog } from "#collections/search/searchDialogStore.ts"
import {
  createSequenceTracker,
  handledShortcutId,
  matchesShortcut,
  singleKeyShortcutId,
} from "#core/navigation/keys/shortcutKeys.ts"
import type { ShortcutId } from "#core/navigation/keys/shortcutTable.ts"
import { copyNoteWebLink } from "#core/navigation/links/linkSharing.ts"
import { currentNote } from "#core/navigation/notes/currentNote.ts"
import { getFindHost } from "#core/navigation/notes/findHost.ts"
import { openKnowledgeTree } from "#core/navigation/notes/viewPreferences.ts"
import { focusedSide } from "#core/navigation/tabs/focusSide.ts"
import { closeActiveTab } from "#core/navigation/tabs/tabMoves.ts"
import { toggleZen } from "#core/navigation/tabs/zen.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isPaneDrawn } from "#outline/selection/rowElements.ts"
import { enterOutline } from "#outline/selection/selectionKeys.ts"
import { findStore, stepFind } from "#outline/state/findState.ts"
import { type OutlineCommand, runOutlineCommand } from "#outline/state/outlineCommandsPort.ts"
import { openPrintDialog } from "#print/printDialogStore.ts"
import { isComposingKey, onKeyLayer } from "#shared/lib/keyLayers.ts"
import { editableKinds, isInside, isOverlayOpen, type OverlayName } from "#shared/lib/overlays.ts"
import { desktopHistoryStep, inDesktopShell, isMacPlatform } from "#shared/lib/platform.ts"
import { openFindBar } from "./openFindBar.ts"
import { runGoCommand, runPageCommand } from "./pageCommands.ts"
import { paneOfKey, rememberPress } from "./pressedPane.ts"
import { holdBackStrayKeys } from "./strayKeys.ts"

/** Each step answers whether the key was meant for it. */
type Step = (event: KeyboardEvent) => boolean

const dialogs: readonly OverlayName[] = ["dialog", "alertdialog", "menu"]

/** Where a letter is text, or a command of something smaller than the page. */
const ownKeys: readonly OverlayName[] = [
  ...editableKinds,
  ...dialogs,
  "listbox",
  "formatToolbar",
  "inert",
]

/** A key that is held down must not go on to the browser's own print or find. */
const onceFor = (event: KeyboardEvent, run: () => unknown): true => {
  if (!event.repeat) run()
  return true
}

// Combinations, also while typing

const printNote: Step = event => {
  const note = matchesShortcut("printNote", event) ? currentNote() : null
  return note !== null && onceFor(event, () => openPrintDialog(note.id))
}

const copyNoteLink: Step = event => {
  const note = matchesShortcut("copyNoteLink", event) ? currentNote() : null
  return note !== null && onceFor(event, () => copyNoteWebLink(note.id))
}

/** With a text selected the editor takes the same keys for a link. */
const search: Step = event =>
  matchesShortcut("search", event) &&
  !isOverlayOpen(["alertdialog"]) &&
  onceFor(event, toggleSearchDialog)

const isPrimaryAlone = ({ metaKey, ctrlKey, altKey }: KeyboardEvent): boolean =>
  !altKey && (isMacPlatform() ? metaKey && !ctrlKey : ctrlKey && !metaKey)

const find: Step = event => {
  if (isOverlayOpen([...dialogs, "visualizationFullscreen"])) return false
  const replace = matchesShortcut("replaceInNote", event)
  if (replace || matchesShortcut("findInNote", event)) {
    const side = focusedSide()
    // Without a note the browser's own find takes the key.
    return getFindHost(side) !== null && onceFor(event, () => openFindBar(side, replace))
  }
  const { open, side } = findStore.getState()
  if (!open || event.code !== "KeyG" || !isPrimaryAlone(event) || !getFindHost(side)) return false
  stepFind(event.shiftKey ? -1 : 1)
  return true
}

const anywhereCommands: readonly (readonly [ShortcutId, () => void])[] = [
  ["treeFullscreen", () => openKnowledgeTree(true)],
  ["tree", () => openKnowledgeTree(false)],
  ["zen", () => toggleZen(focusedSide())],
  ["closeTabAnywhere", () => closeActiveTab(focusedSide())],
]

const anywhere: Step = event => {
  const command = anywhereCommands.find(([id]) => matchesShortcut(id, event))
  if (!command || isOverlayOpen(["alertdialog"])) return false
  command[1]()
  return true
}

// Keys of the page, while nothing is being typed

const history: Step = event => {
  const step = inDesktopShell() ? desktopHistoryStep(event) : 0
  if (step) window.history.go(step)
  return step !== 0
}

const sequences = createSequenceTracker()

/** Both keys must be pressed in the same place. */
const goSomewhere: Step = event => {
  const pane = paneOfKey(event.target)
  const scope = outlineStore.getState().panes.get(pane)?.scope ?? ""
  const id = sequences.press(event, [location.hash, pane, scope].join(":"))
  return id !== null && runGoCommand(id)
}

/** Null while the outline is not drawn or must not be changed. */
const drawnPane = (event: KeyboardEvent): string | null => {
  const pane = paneOfKey(event.target)
  return isPaneDrawn(pane) ? pane : null
}

const singleKeys: Step = event => {
  const id = event.repeat ? null : singleKeyShortcutId(event, "page")
  if (!id) return false
  // With blocks selected the key may be a command on them.
  const { selection } = outlineStore.getState()
  const isSeen = selection !== null && isPaneDrawn(selection.pane)
  if (isSeen && singleKeyShortcutId(event, "selection")) return false
  if (id !== "foldAll") return runPageCommand(id, focusedSide())
  const pane = drawnPane(event)
  return pane !== null && runOutlineCommand("foldAll", pane)
}

const outlineCommands: Step = event => {
  if (isInside(event.target, ["noteVisualization", "tablist", ...ownKeys])) return false
  const id = handledShortcutId(event)
  const pane = id && drawnPane(event)
  return pane !== null && runOutlineCommand(id as OutlineCommand, pane)
}

/** Where nothing has the focus, as in a note that the search has just opened. */
const startWriting: Step = event => {
  const { key, ctrlKey, metaKey, altKey, shiftKey, repeat } = event
  const isPlain = !ctrlKey && !metaKey && !altKey && !shiftKey && !repeat
  if (key !== "Enter" || !isPlain || event.target !== document.body) return false
  const pane = drawnPane(event)
  return pane !== null && enterOutline(pane)
}

const whileTypingToo: readonly Step[] = [printNote, copyNoteLink, search, find, anywhere]
const pageOnly: readonly Step[] = [history, goSomewhere, singleKeys, outlineCommands, startWriting]

/** In this order; the first step that acts has the key. */
const handleKey = (event: KeyboardEvent): void => {
  const isFree = !event.defaultPrevented && !isComposingKey(event)
  if (isFree && whileTypingToo.some(step => step(event))) {
    event.preventDefault()
    return
  }
  const isTaken =
    !isFree ||
    // Who types before there is anything to see means a text.
    outlineStore.getState().saveState === "loading" ||
    isInside(event.target, [...ownKeys, "visualizationFullscreen"]) ||
    isOverlayOpen([...dialogs, "suggest"])
  if (isTaken) sequences.reset()
  else if (pageOnly.some(step => step(event))) event.preventDefault()
}

const install = (): (() => void) => {
  const { reset } = sequences
  const listening = new AbortController()
  const listen = (target: EventTarget, type: string, listener: (event: Event) => void) =>
    target.addEventListener(type, listener, { capture: true, signal: listening.signal })
  listen(document, "pointerdown", rememberPress)
  for (const type of ["pointerdown", "focusin", "compositionstart"]) listen(document, type, reset)
  listen(window, "blur", reset)
  const endHolding = holdBackStrayKeys()
  const endKeys = onKeyLayer("page", handleKey, { composing: "pass" })
  return () => {
    listening.abort()
    endHolding()
    endKeys()
  }
}

export const useAppKeyboard = (): void => useEffect(install, [])
