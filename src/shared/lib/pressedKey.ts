import { characterAt } from "./keyboardLayout.ts"
import { currentPlatform, type KeyboardPlatform } from "./platform.ts"

/**
 * What a press means on the keyboard that it comes from. Letters and signs are those that stand on the
 * key; a key counts by its place only where it types another script, and the digits count by both.
 */
export interface PressedKey {
  /**
   * By the American keyboard, as in the table of commands: "KeyZ" is the letter Z and "Shift+Slash" a
   * question mark, wherever they are. Else the key's own name, or the character that it types.
   */
  readonly name: string
  readonly ctrl: boolean
  readonly alt: boolean
  readonly meta: boolean
}

/** Each counts with whatever Shift or AltGr it takes. */
const signs: Readonly<Record<string, string>> = {
  "/": "Slash",
  "?": "Shift+Slash",
  "\\": "Backslash",
  "[": "BracketLeft",
  "]": "BracketRight",
  ",": "Comma",
  ".": "Period",
  ">": "Shift+Period",
  ";": "Semicolon",
  "`": "`",
  "@": "@",
}

const modifierKeys: ReadonlySet<string> = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta"])

/** Letters and digits of other scripts, and the marks that Arabic and Chinese have of their own. */
const otherScript =
  /^(?:[^\p{Script=Latin}\p{Script=Common}\p{Script=Inherited}]|[\u060c\u061b\u061f\u0660-\u0669\u3001-\u301f\uff01-\uff20])$/u

const isCharacter = (key: string): boolean => key === "Dead" || [...key].length === 1

/** Events that the editor or a browser's own tools make up lack some of these. */
export type KeyEvent = Partial<
  Pick<KeyboardEvent, "code" | "ctrlKey" | "altKey" | "metaKey" | "shiftKey" | "getModifierState">
> & { readonly key?: string | undefined }

/** AltGr, for which Macs have the Alt key. Windows tells it as Ctrl and Alt at once. */
const isAltGrHeld = (event: KeyEvent, isMac: boolean): boolean =>
  !event.metaKey &&
  (isMac
    ? Boolean(event.altKey && !event.ctrlKey) && isCharacter(event.key ?? "")
    : (event.getModifierState?.("AltGraph") ?? false))

const nameOf = ({ key = "Unidentified", code = "", shiftKey }: KeyEvent, isAltGr: boolean) => {
  const withShift = (name: string) => (shiftKey ? `Shift+${name}` : name)
  // WebKit on Linux has no name for Tab with Shift.
  if (key === "Unidentified") return withShift(code)
  if (modifierKeys.has(key)) return key
  if (key === " ") return withShift("Space")
  if (!isCharacter(key)) return withShift(key)
  if (/^\d$/.test(key)) return `Digit${key}`
  if (Object.hasOwn(signs, key)) return signs[key]!
  // The capital of the Turkish i has a dot.
  if (/^[a-zİ]$/i.test(key)) return withShift(`Key${key === "İ" ? "I" : key.toUpperCase()}`)
  const isByPlace = !isAltGr && (otherScript.test(key) || code.startsWith("Digit"))
  return isByPlace ? withShift(code) : key
}

export const pressedKey = (
  event: KeyEvent,
  platform: KeyboardPlatform = currentPlatform(),
): PressedKey => {
  const { key = "", code, shiftKey, ctrlKey = false, altKey = false, metaKey: meta = false } = event
  const isMac = platform === "mac"
  const isAltGr = isAltGrHeld(event, isMac)
  // With Alt a Mac types other signs, also in its shortcuts.
  const isHidden = isMac && altKey && !isAltGr && isCharacter(key)
  return {
    name: nameOf(isHidden ? { key: characterAt(code ?? ""), code, shiftKey } : event, isAltGr),
    ctrl: ctrlKey && !(isAltGr && altKey),
    alt: altKey && !isAltGr,
    meta,
  }
}
