/** Finds the shortcut of a key event, and writes shortcuts as people read them. */
import { type MessageParams, translate } from "#model/i18n/translate.ts"
import { characterAt } from "#shared/lib/keyboardLayout.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import {
  currentPlatform,
  hasCoarsePointerOnly,
  inDesktopShell,
  type KeyboardPlatform,
} from "#shared/lib/platform.ts"
import { type PressedKey, pressedKey } from "#shared/lib/pressedKey.ts"
import {
  type CommandId,
  type CommandRow,
  commandRows,
  commandTable,
  type HandledCommandId,
  handledCommandRows,
  type ShortcutLayer,
} from "./commandTable.ts"

// Matching

/** What is printed on the key at this place, if the browser knows that. */
const keyAtPlace = (code: string): string => {
  const letter = characterAt(code)?.toUpperCase() ?? ""
  return /^[A-Z]$/.test(letter) ? `Key${letter}` : code
}

/** The combinations of a command on this kind of keyboard. */
export const platformKeys = (
  { keys, windows, app, byPlace }: Pick<CommandRow, "keys" | "windows" | "app" | "byPlace">,
  platform: KeyboardPlatform,
  inDesktop = inDesktopShell(),
): readonly string[] => {
  if (byPlace) return keys.map(keyAtPlace)
  return platform === "windows" ? (windows ?? keys) : inDesktop ? (app ?? keys) : keys
}

/** Whether the event has exactly the keys of the combination, without further modifiers. */
const isCombination = (
  { name, ctrl, alt, meta }: PressedKey,
  combination: string,
  platform: KeyboardPlatform,
): boolean => {
  const parts = combination.split("+")
  const has = (part: string) => parts.includes(part)
  const key = parts.at(-1)!
  const isMac = platform === "mac"
  return (
    name === (has("Shift") && key !== "Shift" ? `Shift+${key}` : key) &&
    meta === (has("Meta") || (has("Mod") && isMac)) &&
    ctrl === (has("Ctrl") || (has("Mod") && !isMac)) &&
    alt === has("Alt")
  )
}

export const matchesCombination = (
  event: KeyboardEvent,
  combination: string,
  platform: KeyboardPlatform = currentPlatform(),
): boolean =>
  !isComposingKey(event) && isCombination(pressedKey(event, platform), combination, platform)

const isOfRow = (pressed: PressedKey, row: CommandRow, platform: KeyboardPlatform): boolean =>
  (!row.appOnly || inDesktopShell()) &&
  platformKeys(row, platform).some(keys => isCombination(pressed, keys, platform))

export const matchesShortcut = (
  id: CommandId,
  event: KeyboardEvent,
  platform = currentPlatform(),
): boolean =>
  !isComposingKey(event) && isOfRow(pressedKey(event, platform), commandTable[id], platform)

/** The first of these commands that the keys stand for. */
const firstMatch = <Id extends CommandId>(
  rows: readonly (readonly [Id, CommandRow])[],
  event: KeyboardEvent,
  platform: KeyboardPlatform,
): Id | null => {
  if (isComposingKey(event)) return null
  const pressed = pressedKey(event, platform)
  return rows.find(([, row]) => isOfRow(pressed, row, platform))?.[0] ?? null
}

/** The command for a block or a selection that the keys stand for. */
export const handledShortcutId = (
  event: KeyboardEvent,
  platform = currentPlatform(),
): HandledCommandId | null => firstMatch(handledCommandRows, event, platform)

const anywhereRows = commandRows.filter(([, { where }]) => where === "anywhere")

/** The command that the keys stand for even while a text is edited. */
export const anywhereShortcutId = (event: KeyboardEvent): CommandId | null =>
  firstMatch(anywhereRows, event, currentPlatform())

export const singleKeyShortcutId = (
  event: KeyboardEvent,
  layer: ShortcutLayer,
  platform = currentPlatform(),
): CommandId | null => {
  const ofLayer = commandRows.filter(
    ([, { where, sequence }]) => !sequence && (where === layer || where === "both"),
  )
  return firstMatch(ofLayer, event, platform)
}

// Two keys, one after the other

const sequenceTime = 1000

/** A sequence waits for its second key until this time. */
let sequenceDeadline = 0
let sequenceStart = ""

/** Whether a sequence waits for its second key. Single keys are no commands for the selection then. */
export const sequencePending = (now: number): boolean => now < sequenceDeadline

/** For a key between the two, which belongs to a word. */
export const endSequence = (): void => {
  sequenceDeadline = 0
}

const sequenceSteps = (row: CommandRow, platform: KeyboardPlatform): string[][] =>
  row.sequence ? platformKeys(row, platform).map(keys => keys.split(" ")) : []

const isCompletedBy =
  (event: KeyboardEvent, begun: string, platform: KeyboardPlatform) =>
  ([start, end]: readonly string[]) =>
    start === begun && matchesCombination(event, end!, platform)

/** Whether the key completes a sequence of two keys. */
export const endsSequence = (event: KeyboardEvent): boolean => {
  const platform = currentPlatform()
  const isCompleted = isCompletedBy(event, sequenceStart, platform)
  return (
    sequencePending(event.timeStamp) &&
    commandRows.some(([, row]) => sequenceSteps(row, platform).some(isCompleted))
  )
}

interface SequenceTracker {
  readonly reset: () => void
  /** `context` says where the user is. Both keys of a sequence must be pressed in the same context. */
  readonly press: (
    event: KeyboardEvent,
    context: string,
    platform?: KeyboardPlatform,
    now?: number,
  ) => CommandId | null
}

export const createSequenceTracker = (): SequenceTracker => {
  let first: { readonly name: string; readonly context: string } | null = null
  const reset = () => {
    first = null
    endSequence()
  }
  return {
    reset,
    press: (event, context, platform = currentPlatform(), now = event.timeStamp) => {
      const begun = sequencePending(now) ? first : null
      reset()
      const { name, ctrl, alt, meta } = pressedKey(event, platform)
      const hasModifier = meta || ctrl || alt || event.shiftKey
      if (isComposingKey(event) || event.repeat || hasModifier) return null
      if (begun?.context === context) {
        const isCompleted = isCompletedBy(event, begun.name, platform)
        const found = commandRows.find(([, row]) => sequenceSteps(row, platform).some(isCompleted))
        if (found) return found[0]
      }
      const begins = ([start]: string[]) => start === name
      if (commandRows.some(([, row]) => sequenceSteps(row, platform).some(begins))) {
        first = { name, context }
        sequenceDeadline = now + sequenceTime
        sequenceStart = name
      }
      return null
    },
  }
}

// Display

const keyCaps: Readonly<Record<string, string>> = {
  ArrowUp: "↑",
  ArrowDown: "↓",
  ArrowLeft: "←",
  ArrowRight: "→",
  Semicolon: ";",
  Period: ".",
  Comma: ",",
  Backslash: "\\",
  Slash: "/",
  BracketLeft: "[",
  BracketRight: "]",
  Escape: "Esc",
}

const modifierCaps: Readonly<Record<KeyboardPlatform, Readonly<Record<string, string>>>> = {
  mac: { Mod: "⌘", Alt: "⌥", Shift: "⇧" },
  windows: { Mod: "Ctrl" },
}

const keyCap = (part: string, platform: KeyboardPlatform): string =>
  modifierCaps[platform][part] ?? keyCaps[part] ?? part.replace(/^(?:Key|Digit)/, "")

/** The texts on the keys, in one list for each step of a sequence. */
export const shortcutKeyParts = (
  combination: string,
  platform: KeyboardPlatform = currentPlatform(),
): string[][] =>
  combination
    .split(" ")
    .map(step =>
      step === "Shift+Slash" ? ["?"] : step.split("+").map(part => keyCap(part, platform)),
    )

export const combinationLabel = (
  combination: string,
  platform: KeyboardPlatform = currentPlatform(),
): string =>
  shortcutKeyParts(combination, platform)
    .map(caps => caps.join(platform === "mac" ? "" : "+"))
    .join(" → ")

export const combinationLabelWithReturn = (
  combination: string,
  platform: KeyboardPlatform = currentPlatform(),
): string => combinationLabel(combination, platform).replaceAll("Enter", "↵")

/** The keys of a shortcut, for tooltips and menus. Empty without a shortcut or without a keyboard. */
export const shortcutHint = (id: CommandId, platform = currentPlatform()): string =>
  hasCoarsePointerOnly()
    ? ""
    : platformKeys(commandTable[id], platform)
        .map(keys => combinationLabel(keys, platform))
        .join(" / ")

// The page of shortcuts

/** A command that has keys, with its texts in the current language. */
export interface ShortcutEntry extends Omit<CommandRow, "group" | "label" | "context"> {
  readonly id: CommandId
  readonly group: string
  readonly label: string
  readonly context: string
}

/** The values for texts that mention other texts or keys. */
const textParams = (id: CommandId, platform: KeyboardPlatform): MessageParams =>
  id === "all"
    ? { key: combinationLabel("Mod+Shift+KeyA", platform) }
    : id === "pagePart1"
      ? { v0: translate("partTabs.notes") }
      : {}

/** Must be built whenever it is drawn, since the language may have changed. */
export const buildShortcutRegistry = (
  inDesktop = inDesktopShell(),
  platform: KeyboardPlatform = currentPlatform(),
): ShortcutEntry[] =>
  commandRows.flatMap(([id, row]) => {
    const { group, label, labelParams, context, appOnly } = row
    if (!group || !context || (appOnly && !inDesktop)) return []
    const params = { ...labelParams, ...textParams(id, platform) }
    const isShellKey = id === "closeTabAnywhere" && inDesktop && platform === "mac"
    return {
      ...row,
      id,
      group: translate(group),
      label: translate(label, params),
      context: translate(isShellKey ? "desktopApp.closeTabContext" : context, params),
    }
  })
