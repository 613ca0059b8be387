import { characterAt } from "./keyboardLayout.ts"
import { currentPlatform, type KeyboardPlatform } from "./platform.ts"

/**
 * What a key press means on the user's keyboard. Letters and signs count as they are printed on the
 * keys. Only digits and keys of other scripts also count by their places.
 */
export interface PressedKey {
  /**
   * The key's name in the table of commands, which uses American keys: "KeyZ" is the letter Z and
   * "Shift+Slash" the question mark, wherever they are. Other keys have their own names.
   */
  readonly name: string
  readonly ctrl: boolean
  readonly alt: boolean
  readonly meta: boolean
}

/** Signs that commands use. They count whether or not they need Shift or AltGr on this keyboard. */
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

/** Letters and digits of other scripts, and punctuation marks of Arabic and Chinese. */
const otherScript =
  /^(?:[^\p{Script=Latin}\p{Script=Common}\p{Script=Inherited}]|[\u060c\u061b\u061f\u0660-\u0669\u3001-\u301f\uff01-\uff20])$/u

/** Whether the key writes something, or begins to. */
export const isCharacter = (key: string): boolean => key === "Dead" || [...key].length === 1

/** Events that are made by the editor or by browser tools may lack some of these members. */
export type KeyEvent = Partial<
  Pick<KeyboardEvent, "code" | "ctrlKey" | "altKey" | "metaKey" | "shiftKey" | "getModifierState">
> & { readonly key?: string | undefined }

/** Whether AltGr is held; on Macs, that is the Alt key. Windows reports it together with Ctrl and Alt. */
const isAltGrHeld = (event: KeyEvent, isMac: boolean): boolean =>
  !event.metaKey &&
  (isMac
    ? Boolean(event.altKey && !event.ctrlKey) && isCharacter(event.key ?? "")
    : (event.getModifierState?.("AltGraph") ?? false))

const nameOf = ({ key = "Unidentified", code = "", shiftKey }: KeyEvent, isAltGr: boolean) => {
  const withShift = (name: string) => (shiftKey ? `Shift+${name}` : name)
  // WebKit on Linux has no name for Shift+Tab.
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
  // With Alt a Mac types other signs, even in shortcuts, so the letter is taken from the layout.
  const isHidden = isMac && altKey && !isAltGr && isCharacter(key)
  return {
    name: nameOf(isHidden ? { key: characterAt(code ?? ""), code, shiftKey } : event, isAltGr),
    ctrl: ctrlKey && !(isAltGr && altKey),
    alt: altKey && !isAltGr,
    meta,
  }
}
