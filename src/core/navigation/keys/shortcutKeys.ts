/** From key events to the ids of shortcuts, and from shortcuts to the keys as people read them. */
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import {
  currentPlatform,
  hasCoarsePointerOnly,
  inDesktopShell,
  type KeyboardPlatform,
} from "#shared/lib/platform.ts"
import {
  type ShortcutId,
  type ShortcutLayer,
  type ShortcutRow,
  shortcutTable,
} from "./shortcutTable.ts"

const shortcuts = Object.entries(shortcutTable) as [ShortcutId, ShortcutRow][]

// Matching

/** The combinations in force on a keyboard. */
export const platformKeys = (
  { keys, windows, app }: Pick<ShortcutRow, "keys" | "windows" | "app">,
  platform: KeyboardPlatform,
  inDesktop = inDesktopShell(),
): readonly string[] =>
  platform === "windows" ? (windows ?? keys) : inDesktop ? (app ?? keys) : keys

/** Exactly the modifiers of the combination must be held, no more and no fewer. */
export const matchesCombination = (
  event: KeyboardEvent,
  combination: string,
  platform: KeyboardPlatform = currentPlatform(),
): boolean => {
  if (isComposingKey(event)) return false
  const parts = combination.split("+")
  const has = (part: string) => parts.includes(part)
  const key = parts.at(-1)
  const isMac = platform === "mac"
  return (
    (event.code === key || event.key === key) &&
    event.metaKey === (has("Meta") || (has("Mod") && isMac)) &&
    event.ctrlKey === (has("Ctrl") || (has("Mod") && !isMac)) &&
    event.altKey === has("Alt") &&
    event.shiftKey === has("Shift")
  )
}

const matchesRow = (event: KeyboardEvent, row: ShortcutRow, platform: KeyboardPlatform): boolean =>
  (!row.appOnly || inDesktopShell()) &&
  platformKeys(row, platform).some(keys => matchesCombination(event, keys, platform))

export const matchesShortcut = (
  id: ShortcutId,
  event: KeyboardEvent,
  platform = currentPlatform(),
): boolean => matchesRow(event, shortcutTable[id], platform)

const firstMatch = (
  event: KeyboardEvent,
  platform: KeyboardPlatform,
  test: (row: ShortcutRow) => boolean | undefined,
): ShortcutId | null =>
  shortcuts.find(([, row]) => test(row) && matchesRow(event, row, platform))?.[0] ?? null

/** A command that the outline runs on a block or a selection. */
export const handledShortcutId = (
  event: KeyboardEvent,
  platform = currentPlatform(),
): ShortcutId | null => firstMatch(event, platform, row => row.handled)

export const singleKeyShortcutId = (
  event: KeyboardEvent,
  layer: ShortcutLayer,
  platform = currentPlatform(),
): ShortcutId | null => {
  if (event.metaKey || event.ctrlKey || event.altKey) return null
  const isOfLayer = ({ where, sequence }: ShortcutRow) =>
    !sequence && (where === layer || where === "both")
  return firstMatch(event, platform, isOfLayer)
}

// Two keys, one after the other

const sequenceTime = 1000

/** Until then a second key is expected. */
let sequenceDeadline = 0

/** Meanwhile the single keys of the selection are not commands. */
export const sequencePending = (now = Date.now()): boolean => now < sequenceDeadline

interface SequenceTracker {
  readonly reset: () => void
  /** The context says where the user is; a sequence must begin and end in the same. */
  readonly press: (
    event: KeyboardEvent,
    context: string,
    platform?: KeyboardPlatform,
    now?: number,
  ) => ShortcutId | null
}

const sequenceSteps = (row: ShortcutRow, platform: KeyboardPlatform): string[][] =>
  row.sequence ? platformKeys(row, platform).map(keys => keys.split(" ")) : []

export const createSequenceTracker = (): SequenceTracker => {
  let first: { readonly code: string; readonly context: string; readonly time: number } | null =
    null
  const reset = () => {
    first = null
    sequenceDeadline = 0
  }
  return {
    reset,
    press: (event, context, platform = currentPlatform(), now = Date.now()) => {
      const begun = first
      reset()
      const hasModifier = event.metaKey || event.ctrlKey || event.altKey || event.shiftKey
      if (isComposingKey(event) || event.repeat || hasModifier) return null
      if (begun && begun.context === context && now - begun.time < sequenceTime) {
        const isCompleted = ([start, end]: string[]) =>
          start === begun.code && matchesCombination(event, end!, platform)
        const found = shortcuts.find(([, row]) => sequenceSteps(row, platform).some(isCompleted))
        if (found) return found[0]
      }
      const begins = ([start]: string[]) => start === event.code
      if (shortcuts.some(([, row]) => sequenceSteps(row, platform).some(begins))) {
        first = { code: event.code, context, time: now }
        sequenceDeadline = now + sequenceTime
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

/** The texts on the keys, for each step of a sequence. */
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

/** All keys of a shortcut, for tooltips and menus; empty where it has none, or there is only a finger. */
export const shortcutHint = (id: ShortcutId, platform = currentPlatform()): string =>
  hasCoarsePointerOnly()
    ? ""
    : platformKeys(shortcutTable[id], platform)
        .map(keys => combinationLabel(keys, platform))
        .join(" / ")
