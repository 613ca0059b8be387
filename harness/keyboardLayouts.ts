/** The characters on foreign keyboards, and the events that their keys send. */

const places = [
  "Backquote Digit1 Digit2 Digit3 Digit4 Digit5 Digit6 Digit7 Digit8 Digit9 Digit0 Minus Equal",
  "KeyQ KeyW KeyE KeyR KeyT KeyY KeyU KeyI KeyO KeyP BracketLeft BracketRight",
  "KeyA KeyS KeyD KeyF KeyG KeyH KeyJ KeyK KeyL Semicolon Quote Backslash",
  "KeyZ KeyX KeyC KeyV KeyB KeyN KeyM Comma Period Slash",
].flatMap(row => row.split(" "))

/**
 * The characters of all keys, row by row: without and with Shift, then those typed with AltGr. "◌"
 * is a dead key.
 */
const layouts = {
  American: [
    "`1234567890-= qwertyuiop[] asdfghjkl;'\\ zxcvbnm,./",
    '~!@#$%^&*()_+ QWERTYUIOP{} ASDFGHJKL:"| ZXCVBNM<>?',
    {},
  ],
  German: [
    "◌1234567890ß◌ qwertzuiopü+ asdfghjklöä# yxcvbnm,.-",
    "°!\"§$%&/()=?◌ QWERTZUIOPÜ* ASDFGHJKLÖÄ' YXCVBNM;:_",
    { Digit2: "²", Digit3: "³", Digit8: "[", Digit9: "]", Minus: "\\", KeyQ: "@", KeyM: "µ" },
  ],
  French: [
    "²&é\"'(-è_çà)= azertyuiop◌$ qsdfghjklmù* wxcvbn,;:!",
    "~1234567890°+ AZERTYUIOP◌£ QSDFGHJKLM%µ WXCVBN?./§",
    { Digit2: "◌", Digit3: "#", Digit5: "[", Minus: "]", Digit7: "◌", Digit8: "\\", Digit0: "@" },
  ],
  Czech: [
    ";+ěščřžýáíé=◌ qwertzuiopú) asdfghjklů§◌ yxcvbnm,.-",
    "◌1234567890%◌ QWERTZUIOP/( ASDFGHJKL\"!' YXCVBNM?:_",
    { KeyF: "[", KeyG: "]", KeyQ: "\\", KeyV: "@" },
  ],
  Turkish: [
    '"1234567890*- qwertyuıopğü asdfghjklşi, zxcvbnmöç.',
    "é!'^+%&/()=?_ QWERTYUIOPĞÜ ASDFGHJKLŞİ; ZXCVBNMÖÇ:",
    { Digit8: "[", Digit9: "]", Minus: "\\", KeyQ: "@" },
  ],
  Dvorak: [
    "`1234567890[] ',.pyfgcrl/= aoeuidhtns-\\ ;qjkxbmwvz",
    '~!@#$%^&*(){} "<>PYFGCRL?+ AOEUIDHTNS_| :QJKXBMWVZ',
    {},
  ],
  Russian: [
    "ё1234567890-= йцукенгшщзхъ фывапролджэ\\ ячсмитьбю.",
    'Ё!"№;%:?*()_+ ЙЦУКЕНГШЩЗХЪ ФЫВАПРОЛДЖЭ/ ЯЧСМИТЬБЮ,',
    {},
  ],
  Hebrew: [
    ";1234567890-= /'קראטוןםפ][ שדגכעיחלךף,\\ זסבהנמצתץ.",
    '~!@#$%^&*)(_+ QWERTYUIOP}{ ASDFGHJKL:"| ZXCVBNM><?',
    {},
  ],
} as const satisfies Readonly<
  Record<string, readonly [string, string, Readonly<Record<string, string>>]>
>

export type KeyboardLayout = keyof typeof layouts

/**
 * Object.keys gives plain strings, hence the cast. The order is that of the table above, from
 * American to Hebrew.
 */
export const keyboardLayouts = Object.keys(layouts) as KeyboardLayout[]

/** The values that a keyboard event has. */
export interface KeyOnLayout {
  /**
   * What the key types, such as "z", or "Dead" for a dead key.
   */
  readonly key: string
  /**
   * The place of the key, named by what an American keyboard has there. On the German layout
   * "KeyY" types "z".
   */
  readonly code: string
  readonly shift: boolean
  readonly altGr: boolean
}

/**
 * Puts the keys of a layout in one list: first without Shift, then with it, then with AltGr. A
 * search from the front therefore prefers the simplest way to type a character. "Dead" on the
 * German layout, for example, finds Backquote without Shift.
 */
const keysOf = (layout: KeyboardLayout): KeyOnLayout[] => {
  const [plain, shifted, withAltGr] = layouts[layout]
  // The spaces only part the rows for the reader. Without them the 47 characters of a string line
  // up with the 47 places, so each string needs exactly one character per key. In the German one
  // "y" has index 37, after rows of 13, 12 and 12, and so gets "KeyZ".
  const row = (characters: string, shift: boolean) =>
    [...characters.replaceAll(" ", "")].map((key, index) => ({
      key,
      code: places[index]!,
      shift,
      altGr: false,
    }))
  const more = Object.entries(withAltGr).map(([code, key]) => ({
    key,
    code,
    shift: false,
    altGr: true,
  }))
  // Browsers report a dead key as "Dead", whatever accent it carries, so the sign from the table
  // never gets out.
  return [...row(plain, false), ...row(shifted, true), ...more].map(key =>
    key.key === "◌" ? { ...key, key: "Dead" } : key,
  )
}

/** The key that types the character; undefined if the keyboard has none. */
export const keyTyping = (layout: KeyboardLayout, character: string): KeyOnLayout | undefined =>
  keysOf(layout).find(({ key }) => key === character)

/**
 * The key has to exist: with no match the result is undefined in spite of its type. That happens
 * for AltGr on a place that the table doesn't list, and for Shift together with AltGr, which it
 * never has.
 */
export const keyAt = (
  layout: KeyboardLayout,
  code: string,
  { shift = false, altGr = false } = {},
): KeyOnLayout =>
  keysOf(layout).find(key => key.code === code && key.shift === shift && key.altGr === altGr)!

/** The event as on Linux. On Windows AltGr also counts as Ctrl and Alt. */
export const keyEventOf = (
  { key, code, shift, altGr }: KeyOnLayout,
  held: readonly string[] = [],
  { onWindows = false } = {},
): KeyboardEvent => {
  // The "@" of the German layout is AltGr with KeyQ. With onWindows its event has ctrlKey and
  // altKey set; otherwise both stay false and only getModifierState tells of AltGr.
  const isAltGrAsBoth = altGr && onWindows
  const event = new KeyboardEvent("keydown", {
    key,
    code,
    shiftKey: shift || held.includes("Shift"),
    ctrlKey: isAltGrAsBoth || held.includes("Ctrl"),
    altKey: isAltGrAsBoth || held.includes("Alt"),
    metaKey: held.includes("Meta"),
  })
  // The own property hides the method of the event's prototype. It answers for AltGraph only:
  // asked for "Shift" it says false, even when shiftKey is true.
  return Object.assign(event, { getModifierState: (name: string) => altGr && name === "AltGraph" })
}
