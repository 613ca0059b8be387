/** Keys for commands of the application, if no editor, menu or dialog has handled them. */
import { useEffect } from "react"
import { flushSync } from "react-dom"
import { openSettingsDialog } from "#core/navigation/dialogs/dialogStores.ts"
import type { AppCommandId } from "#core/navigation/keys/commandTable.ts"
import { scrollByKey } from "#core/navigation/keys/scrollKeys.ts"
import {
  anywhereShortcutId,
  createSequenceTracker,
  handledShortcutId,
  matchesCombination,
  singleKeyShortcutId,
} from "#core/navigation/keys/shortcutKeys.ts"
import { getFindHost } from "#core/navigation/notes/findHost.ts"
import { getRouter, isNoteOnItsWay } from "#core/navigation/routes/router.ts"
import {
  focusedSide,
  pressedPlace,
  rememberPressedPlace,
  sideOfElement,
} from "#core/navigation/tabs/focusSide.ts"
import { isTextAddress } from "#editor/nextWord/firstField.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { expectPage } from "#objects/page/pageCaret.ts"
import { runOutlineCommand } from "#outline/commands/runOutlineCommand.ts"
import { findStore, stepFind } from "#outline/find/findState.ts"
import { isPaneDrawn } from "#outline/selection/rowElements.ts"
import { selectedBlocks } from "#outline/selection/selectedBlocks.ts"
import { enterOutline } from "#outline/selection/selectionKeys.ts"
import { opensField, runUnlessWord } from "#outline/selection/wordOrCommand.ts"
import { keepFocusPlace } from "#shared/controls/focusPlace.ts"
import {
  attributeSelector,
  elementOf,
  pageScrollers,
  paneOfElement,
  readAttribute,
} from "#shared/lib/domAttributes.ts"
import { readKeyboardLayout } from "#shared/lib/keyboardLayout.ts"
import { isComposingKey, onKeyLayer } from "#shared/lib/keyLayers.ts"
import { isForPage, isPopupOpen, keyOwner } from "#shared/lib/keyOwner.ts"
import { isInside, isOverlayOpen } from "#shared/lib/overlays.ts"
import { pause } from "#shared/lib/pause.ts"
import { desktopBridge, desktopHistoryStep, inDesktopShell } from "#shared/lib/platform.ts"
import { typeHeldLines } from "#shared/lib/typeInField.ts"
import { takeFirstKeys } from "../startup/firstKeys.ts"
import { commands, isAppCommand, popupsAboveFind, runOrTell, subjectInView } from "./commands.ts"
import { holdBackStrayKeys } from "./strayKeys.ts"

// The outline for which a key is meant while none has the focus

const firstInPanel = (): string | null =>
  readAttribute(
    document.querySelector(`${attributeSelector("rightPanel")} ${attributeSelector("outline")}`),
    "pane",
  )

const rememberPress = (event: Event): void => {
  const element = elementOf(event.target)
  const side = sideOfElement(element)
  if (side) rememberPressedPlace({ side, pane: paneOfElement(element) })
}

/**
 * The pane that was pressed last. If its outline isn't shown any more, the outline in its place
 * counts.
 */
const pressedPane = (): string => {
  const { pane } = pressedPlace()
  if (pane && isPaneDrawn(pane)) return pane
  return (focusedSide(null) === "panel" && firstInPanel()) || "main"
}

const paneOfKey = (target: EventTarget | null): string =>
  paneOfElement(elementOf(target)) ?? outlineStore.getState().selection?.pane ?? pressedPane()

/** The pane for which a key is meant; null if its outline isn't shown or can't be edited. */
const drawnPane = (event: KeyboardEvent): string | null => {
  const pane = paneOfKey(event.target)
  return isPaneDrawn(pane) ? pane : null
}

/** Returns whether it has handled the key. */
type Step = (event: KeyboardEvent) => boolean

// Combinations that also work while typing

/** The command that was run by the keys which are still held. */
let held: AppCommandId | null = null

const anywhere: Step = event => {
  const id = anywhereShortcutId(event)
  if (!id || !isAppCommand(id)) return false
  const { run, notUnder = ["alertdialog"], repeats } = commands[id]
  if (isOverlayOpen(notUnder)) return false
  // Repeated events are handled as well, or the browser would open its own print dialog or search.
  if (event.repeat && !repeats) return held === id
  // If there is no note to act on, the browser may handle the keys.
  held = run(subjectInView()) === false ? null : id
  return held !== null
}

const findNextKeys = ["Mod+KeyG", "Mod+Shift+KeyG"] as const

const findNext: Step = event => {
  const { open, side } = findStore.getState()
  if (!open || !findNextKeys.some(keys => matchesCombination(event, keys))) return false
  if (isOverlayOpen(popupsAboveFind) || !getFindHost(side)) return false
  stepFind(event.shiftKey ? -1 : 1)
  return true
}

/** Everything is saved already, and the browser would ask where to put the page as a file. */
const save: Step = event => matchesCombination(event, "Mod+KeyS")

// Keys of the page, while nothing is being typed

const history: Step = event => {
  const step = inDesktopShell() ? desktopHistoryStep(event) : 0
  if (step) window.history.go(step)
  return step !== 0
}

const sequences = createSequenceTracker()

/** Both keys must be pressed while the same place is shown. */
const twoKeys: Step = event => {
  const pane = paneOfKey(event.target)
  const scope = outlineStore.getState().panes.get(pane)?.scope ?? ""
  const id = sequences.press(event, [location.hash, pane, scope].join(":"))
  return (
    id !== null && isAppCommand(id) && runUnlessWord(id, () => commands[id].run(subjectInView()))
  )
}

const singleKeys: Step = event => {
  const id = event.repeat ? null : singleKeyShortcutId(event, "page")
  if (!id || !isAppCommand(id)) return false
  // While blocks are selected, the key may be a command for them instead.
  if (selectedBlocks() && singleKeyShortcutId(event, "selection")) return false
  return runUnlessWord(id, () => runOrTell(id, subjectInView(drawnPane(event))))
}

const outlineCommands: Step = event => {
  if (keyOwner(event.target) !== "page" || isInside(event.target, ["tablist"])) return false
  const id = handledShortcutId(event)
  const pane = id && drawnPane(event)
  return id !== null && pane !== null && runOutlineCommand(id, pane)
}

/** Enter begins to write when nothing has the focus, as in a note that was opened by the search. */
const startWriting: Step = event => {
  const { key, ctrlKey, metaKey, altKey, shiftKey, repeat } = event
  const isPlain = !ctrlKey && !metaKey && !altKey && !shiftKey && !repeat
  if (key !== "Enter" || !isPlain || event.target !== document.body) return false
  const { state } = getRouter()
  const pane = isNoteOnItsWay(state) ? null : drawnPane(event)
  if (pane !== null) return enterOutline(pane)
  // The text of the note may not be drawn yet.
  const isText = isTextAddress(location.hash)
  if (isText) expectPage()
  return isText
}

/** Scrolls the page, unless the focused control has these keys or is in the page itself. */
const scroll: Step = event => {
  const element = elementOf(event.target)
  // The browser would only move the caret of this field.
  if (element?.matches(attributeSelector("selectionField"))) return scrollByKey(event)
  const isOther = element?.closest(`${pageScrollers}, [role=tablist], [role=slider]`)
  const isPress = event.key === " " && element?.matches("button, [role]")
  return !isOther && !isPress && scrollByKey(event)
}

// The order of all steps

const whileTypingToo: readonly Step[] = [anywhere, findNext, save]
const pageOnly: readonly Step[] = [
  history,
  twoKeys,
  singleKeys,
  outlineCommands,
  startWriting,
  scroll,
]

/** The first step that acts handles the key. */
const handleKey = (event: KeyboardEvent): void => {
  const isFree = !event.defaultPrevented && !isComposingKey(event)
  if (isFree && whileTypingToo.some(step => step(event))) {
    event.preventDefault()
    return
  }
  const isTaken =
    !isFree ||
    !isForPage(event.target) ||
    isInside(event.target, ["visualizationFullscreen"]) ||
    isPopupOpen()
  if (isTaken) sequences.reset()
  else if (pageOnly.some(step => step(event))) event.preventDefault()
}

/** Plays what was pressed while the application was loading: a command with a field, and what was typed behind it. */
const playFirstKeys = async (): Promise<void> => {
  // React can't draw the field at once while it is still drawing the application.
  await pause(0)
  const [first, ...letters] = takeFirstKeys()
  const id = first && (singleKeyShortcutId(first, "page") ?? anywhereShortcutId(first))
  if (!id || !opensField.has(id)) return
  flushSync(() => document.body.dispatchEvent(new KeyboardEvent("keydown", first)))
  const text = letters.map(({ key }) => (key === "Enter" ? "\n" : key.length === 1 ? key : ""))
  typeHeldLines(text.join(""))
}

const install = (): (() => void) => {
  const { reset } = sequences
  const listening = new AbortController()
  const listen = (target: EventTarget, type: string, listener: (event: Event) => void) =>
    target.addEventListener(type, listener, { capture: true, signal: listening.signal })
  listen(document, "pointerdown", rememberPress)
  for (const type of ["pointerdown", "focusin", "compositionstart"]) listen(document, type, reset)
  listen(window, "blur", reset)
  listen(window, "focus", () => void readKeyboardLayout())
  void readKeyboardLayout()
  const endHolding = holdBackStrayKeys()
  const endKeeping = keepFocusPlace()
  const endKeys = onKeyLayer("page", handleKey, { composing: "pass" })
  void playFirstKeys()
  return () => {
    listening.abort()
    endHolding()
    endKeeping()
    endKeys()
  }
}

export const useAppKeyboard = (): void => useEffect(install, [])

// The menu of the desktop application, and the mouse buttons in it

const shellCommands: Readonly<Record<string, () => void>> = {
  openSettings: () => openSettingsDialog(),
  showShortcuts: () => void commands.pageHelp.run(subjectInView()),
  closeTab: () => {
    if (!isOverlayOpen(["alertdialog"])) commands.pageClose.run(subjectInView())
  },
}

const runShellCommand = (command: string): void => {
  if (Object.hasOwn(shellCommands, command)) shellCommands[command]!()
}

/**
 * The back and forward buttons of a mouse. Browsers handle them, but the desktop application
 * doesn't.
 */
const goByMouse = (event: MouseEvent): void => {
  const step = { 3: -1, 4: 1 }[event.button]
  if (!step) return
  event.preventDefault()
  window.history.go(step)
}

const followShell = (): (() => void) | undefined => {
  const shell = desktopBridge()
  if (!shell) return
  const endCommands = shell.onCommand?.(runShellCommand)
  window.addEventListener("mouseup", goByMouse)
  return () => {
    endCommands?.()
    window.removeEventListener("mouseup", goByMouse)
  }
}

export const useShellCommands = (): void => useEffect(followShell, [])
