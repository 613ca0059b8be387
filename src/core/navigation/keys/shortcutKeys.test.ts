// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest"
import { readKeyboardLayout } from "#shared/lib/keyboardLayout.ts"
import {
  type KeyboardLayout,
  type KeyOnLayout,
  keyAt,
  keyboardLayouts,
  keyEventOf,
  keyTyping,
} from "../../../../harness/keyboardLayouts.ts"
import {
  type AppCommandRow,
  appCommandRows,
  type CommandRow,
  commandTable,
} from "./commandTable.ts"
import {
  buildShortcutRegistry,
  combinationLabel,
  createSequenceTracker,
  handledShortcutId,
  matchesCombination,
  matchesShortcut,
  sequencePending,
  shortcutHint,
  singleKeyShortcutId,
} from "./shortcutKeys.ts"

/** Shortcuts that a keyboard can't type. Their commands can still be reached through the palette. */
const unreachable: Readonly<Partial<Record<KeyboardLayout, readonly string[]>>> = {
  German: ["inlineCodeSelection `"],
  French: ["inlineCodeSelection `"],
  Czech: ["inlineCodeSelection `"],
  Turkish: ["inlineCodeSelection `"],
  Russian: ["inlineCodeSelection `", "mention @"],
  Hebrew: ["inlineCodeSelection `", "pageWide KeyW"],
}

// Stubs of `navigator` and `morviDesktop` would otherwise reach the tests after them. A keyboard
// layout that has been read is no stub and outlasts this.
afterEach(() => {
  vi.unstubAllGlobals()
})

/**
 * For these keys a reader looks for the sign and not for the place. "Shift+Slash" has its own
 * entry, since the key that types "?" can lie far from the one that types "/".
 */
const signs: Readonly<Record<string, string>> = {
  Slash: "/",
  "Shift+Slash": "?",
  Backslash: "\\",
  BracketLeft: "[",
  BracketRight: "]",
  Comma: ",",
  Period: ".",
  Semicolon: ";",
}

/** The key that somebody presses who reads "Z", "2" or "?" in the list of shortcuts. */
const keyReading = (layout: KeyboardLayout, name: string): KeyOnLayout | undefined => {
  // A name of one character, such as "`" or "@", is its own sign.
  const sign = signs[name] ?? (name.length === 1 ? name : undefined)
  const code = name.replace("Shift+", "")
  const letter = /^Key(.)$/.exec(code)?.[1]?.toLowerCase()
  // The key at the place of S tells the script: a Russian or a Hebrew keyboard types no letter
  // from a to z there.
  const isLatin = /[a-z]/.test(keyAt(layout, "KeyS").key)
  // A Latin keyboard without the sign gives undefined here, so the shortcut counts as unreachable.
  // Other scripts go on to the place of the key.
  if (sign && (isLatin || keyTyping(layout, sign))) return keyTyping(layout, sign)
  // Keys of other scripts also have American letters printed on them.
  if (!isLatin && (sign || letter)) return keyAt(layout, code)
  // Finds the letter wherever it lies: "KeyZ" on a German keyboard gives the key at the place
  // KeyY.
  if (letter) return keyTyping(layout, letter)
  // Digits go by place, because a French keyboard types "é" and not "2" there without Shift.
  if (code.startsWith("Digit")) return keyAt(layout, code)
  return { key: code === "Space" ? " " : code, code, shift: false, altGr: false }
}

/** The event that this keyboard sends for a combination such as "Ctrl+Shift+KeyF". */
const pressOn = (layout: KeyboardLayout, keys: string): KeyboardEvent | undefined => {
  const held = keys.split("+").slice(0, -1)
  // Shift stays in the name, so "Ctrl+Shift+Slash" becomes "Shift+Slash" and is found among the
  // signs.
  const name = keys.replace(/(Ctrl|Alt|Meta)\+/g, "")
  const key = keyReading(layout, name)
  // The key found for a sign brings its own `shift`, so the Shift of the combination is dropped:
  // "/" may need it where "?" doesn't. The name goes along with the held keys so that a modifier
  // alone, such as "Shift", is among them.
  return (
    key && keyEventOf(key, name in signs ? held.filter(part => part !== "Shift") : [...held, name])
  )
}

const press = (keys: string, more: object = {}) =>
  Object.assign(pressOn("American", keys)!, more) as KeyboardEvent

test.each(keyboardLayouts)("on a %s keyboard shortcuts go by what stands on the key", layout => {
  // Flying through the graph uses the places of the keys, and not their letters.
  const entries = buildShortcutRegistry(false, "windows").filter(({ id }) => id !== "graphFlyMove")
  // Lists each step that its own key press fails to match. A sequence such as "KeyG KeyJ" is
  // split, and its keys are tried one by one.
  const silent = entries.flatMap(({ id, keys, windows = keys }) =>
    windows
      .flatMap(combination => combination.split(" "))
      .filter(step => {
        const event = pressOn(layout, step.replace("Mod", "Ctrl"))
        return !event || !matchesCombination(event, step, "windows")
      })
      .map(step => `${id} ${step}`),
  )
  // The comparison is exact in both directions: a shortcut that becomes typable must also leave
  // the list, and the order is that of the registry.
  expect(silent).toEqual(unreachable[layout] ?? [])
})

// The second column names places, not letters. On a German keyboard the place KeyY types "z", so
// "Ctrl+KeyY" means undo. Null stands for no command.
test.each<[KeyboardLayout, string, string | null]>([
  ["German", "Ctrl+KeyY", "undo"],
  ["German", "Ctrl+KeyZ", "redo"],
  ["German", "Slash", null],
  ["French", "KeyQ", "pageTheme"],
  ["French", "KeyA", null],
  ["French", "KeyM", "pagePrevDay"],
  ["French", "Shift+KeyM", "pageHelp"],
  ["French", "Semicolon", "pageRate"],
  ["French", "Digit2", "pagePart2"],
  ["French", "Shift+Digit2", "pagePart2"],
  ["French", "Ctrl+Shift+Digit2", "heading2"],
  ["French", "AltGr+Digit2", null],
  ["French", "AltGr+Digit3", null],
  ["French", "AltGr+Digit5", "pageSidebar"],
  ["German", "AltGr+Digit2", null],
  ["German", "AltGr+Digit3", null],
  ["German", "AltGr+KeyM", null],
  ["Czech", "Ctrl+Digit2", "heading2"],
  ["Turkish", "KeyI", null],
  ["Turkish", "Quote", "pageIteration"],
  ["Turkish", "Shift+Digit7", "pageSearch"],
  ["Dvorak", "Ctrl+Slash", "undo"],
  ["Dvorak", "KeyZ", null],
  ["Dvorak", "KeyE", "pageNextDay"],
  ["Russian", "Ctrl+KeyZ", "undo"],
  ["Russian", "Ctrl+Comma", null],
  ["Russian", "Slash", "pageNextDay"],
  ["Hebrew", "KeyQ", "pageSearch"],
  ["Hebrew", "Shift+KeyM", "pageMerge"],
])("on a %s keyboard the key at %s means %s", (layout, keys, id) => {
  const held = keys.split("+")
  const code = held.pop()!
  const key = keyAt(layout, code, { shift: held.includes("Shift"), altGr: held.includes("AltGr") })
  const ids = ["undo", "redo", "heading0", "heading2", "heading3", "heading4"] as const
  // Browsers on Windows report AltGr as Ctrl and Alt together, which mustn't pass for a shortcut
  // with these two. The platform stays "windows" in both rounds, and just the event differs.
  for (const onWindows of [true, false]) {
    const event = keyEventOf(key, held, { onWindows })
    // Commands with modifiers are tried first, then the single keys of the page, whose null is the
    // answer if nothing fits.
    const found =
      ids.find(each => matchesShortcut(each, event, "windows")) ??
      singleKeyShortcutId(event, "page", "windows")
    expect(found).toBe(id)
  }
})

test("the numeric keypad has digits, too", () => {
  const event = new KeyboardEvent("keydown", { key: "2", code: "Numpad2" })
  expect(singleKeyShortcutId(event, "page", "windows")).toBe("pagePart2")
})

test("a browser that knows the keyboard tells what stands at a place", async () => {
  const typed = (layout: KeyboardLayout) =>
    ["KeyW", "KeyA", "KeyS", "KeyD", "KeyY"].map(code => [code, keyAt(layout, code).key] as const)
  const readLayout = async (layout: KeyboardLayout) => {
    // The stub must be in place before the layout is read.
    vi.stubGlobal("navigator", { keyboard: { getLayoutMap: async () => new Map(typed(layout)) } })
    await readKeyboardLayout()
  }
  await readLayout("French")
  // This command goes by place, so the hint shows what the keys W, A, S and D of an American
  // keyboard type on a French one.
  expect(shortcutHint("graphFlyMove", "windows")).toBe("Z / Q / S / D")
  await readLayout("Dvorak")
  // On Dvorak the place KeyY types "f". With Alt the event says "ƒ", so the letter can come just
  // from the layout that was read.
  const event = new KeyboardEvent("keydown", {
    key: "ƒ",
    code: "KeyY",
    altKey: true,
    metaKey: true,
  })
  expect(matchesShortcut("replaceInNote", event, "mac")).toBe(true)
  // Later tests expect American places, and the layout is kept beyond this test.
  await readLayout("American")
})

test("with Alt a Mac types signs, which are no others in shortcuts", () => {
  const typed = (key: string, code: string, held: object) =>
    new KeyboardEvent("keydown", { key, code, altKey: true, ...held })
  expect(matchesShortcut("replaceInNote", typed("ƒ", "KeyF", { metaKey: true }), "mac")).toBe(true)
  expect(matchesShortcut("heading2", typed("™", "Digit2", { metaKey: true }), "mac")).toBe(true)
  // "[" is itself the sign of a shortcut, so the Alt that typed it doesn't count as a modifier.
  // "π" is none, and Alt with P stands for no command of the page.
  expect(singleKeyShortcutId(typed("[", "Digit5", {}), "page", "mac")).toBe("pageSidebar")
  expect(singleKeyShortcutId(typed("π", "KeyP", {}), "page", "mac")).toBeNull()
})

test("the desktop shell has seven shortcuts more, and every text is there", () => {
  const registry = buildShortcutRegistry(true, "mac")
  // Both counts are fixed, so they must change along with the table of commands.
  expect(registry).toHaveLength(124)
  expect(buildShortcutRegistry(false, "mac")).toHaveLength(117)
  const texts = registry.flatMap(({ group, label, context }) => [group, label, context])
  // Catches empty texts, placeholders in braces that weren't filled, and bare message keys such as
  // "partTabs.notes".
  expect(texts.filter(text => !text || /\{\{|^\w+\.\w+$/.test(text))).toEqual([])
})

test.each([
  ["Mod+KeyF", "Meta+KeyF", "mac", true],
  ["Mod+KeyF", "Meta+Shift+KeyF", "mac", false],
  ["Mod+KeyF", "Ctrl+KeyF", "mac", false],
  ["Mod+KeyF", "Ctrl+KeyF", "windows", true],
  ["Mod+KeyF", "Ctrl+Meta+KeyF", "windows", false],
  ["KeyF", "Shift+KeyF", "mac", false],
] as const)("%s against %s on %s", (combination, keys, platform, expected) => {
  expect(matchesCombination(press(keys), combination, platform)).toBe(expected)
  // While an input method composes a text, even the right keys match nothing.
  expect(matchesCombination(press(keys, { isComposing: true }), combination, platform)).toBe(false)
})

test("a modifier alone is a key of fly mode", () => {
  // The expected name is "Shift" and not "Shift+Shift", since `isCombination` adds no prefix if
  // the key is Shift itself.
  const shift = press("Shift", { code: "ShiftLeft", key: "Shift" })
  expect(matchesShortcut("graphFlyUpDown", shift, "mac")).toBe(true)
})

test("closing tabs has other keys in each place, and none on Windows", () => {
  const closes = (keys: string, platform: "mac" | "windows") =>
    matchesShortcut("closeTabAnywhere", press(keys), platform)
  expect([closes("Ctrl+KeyW", "windows"), closes("Ctrl+KeyW", "mac")]).toEqual([false, true])
  expect(closes("Meta+KeyW", "mac")).toBe(false)
  expect(matchesShortcut("appSettings", press("Meta+Comma"), "mac")).toBe(false)
  // `matchesShortcut` asks for the desktop shell at each call, so the same keys now find the
  // combinations of the app.
  vi.stubGlobal("morviDesktop", {})
  expect(closes("Meta+KeyW", "mac")).toBe(true)
  expect(matchesShortcut("appSettings", press("Meta+Comma"), "mac")).toBe(true)
  expect(shortcutHint("closeTabAnywhere", "windows")).toBe("")
})

test("single keys belong to their layer", () => {
  const find = (keys: string) =>
    (["selection", "page"] as const).map(layer => singleKeyShortcutId(press(keys), layer, "mac"))
  expect(find("Shift+KeyF")).toEqual(["foldAll", "foldAll"])
  expect(find("KeyF")).toEqual(["selFold", null])
  expect(find("KeyK")).toEqual(["selPrev", "pageTree"])
  // The search has its shortcut outside the table of commands, so neither layer finds one here.
  expect(find("Meta+KeyK")).toEqual([null, null])
  expect(handledShortcutId(press("Ctrl+Alt+Period"), "windows")).toBe("zoomIn")
})

test("two keys make a sequence within a second and in one place", () => {
  const { press: type, reset } = createSequenceTracker()
  // The first key comes at 5000 and waits until 6000, which no longer counts. The second key comes
  // after `wait` milliseconds, perhaps in another place.
  const both = (second: string, wait: number, place = "a") => {
    type(press("KeyG"), "a", "mac", 5000)
    expect([sequencePending(5999), sequencePending(6000)]).toEqual([true, false])
    return type(press(second), place, "mac", 5000 + wait)
  }
  expect(both("KeyS", 900)).toBe("shortcuts")
  // Completing a sequence ends the wait at once, though 5950 is still within the second.
  expect(sequencePending(5950)).toBe(false)
  expect(both("KeyG", 10)).toBe("goGraph")
  expect(both("KeyS", 1200)).toBeNull()
  expect(both("KeyS", 10, "b")).toBeNull()
  expect(both("Shift+KeyS", 10)).toBeNull()
  type(press("KeyG"), "a", "mac", 5000)
  // Without the reset, the next key would complete "shortcuts" after one millisecond.
  reset()
  expect(type(press("KeyS"), "a", "mac", 5001)).toBeNull()
})

test.each([
  ["Mod+Shift+ArrowUp", "⌘⇧↑", "Ctrl+Shift+↑"],
  ["Shift+Slash", "?", "?"],
  ["KeyG KeyJ", "G → J", "G → J"],
  ["Mod+Alt+Digit2", "⌘⌥2", "Ctrl+Alt+2"],
])("%s reads %s and %s", (combination, mac, windows) => {
  expect(combinationLabel(combination, "mac")).toBe(mac)
  expect(combinationLabel(combination, "windows")).toBe(windows)
})

// `firstMatch` takes the first row that fits, so a second command with the same keys would never
// be found.
test("no two commands of a layer share their keys", () => {
  const rows: CommandRow[] = Object.values(commandTable)
  // Rows for "both" are in two of these layers, since they must clash with neither the selection
  // nor the page.
  const layers: ((row: CommandRow) => boolean | undefined)[] = [
    row => "handled" in row,
    row => row.sequence,
    row => row.where === "anywhere",
    row => row.where === "selection" || row.where === "both",
    row => row.where === "page" || row.where === "both",
  ]
  for (const isOfLayer of layers) {
    const keys = rows.filter(isOfLayer).flatMap(row => row.keys)
    expect(keys.filter((key, index) => keys.indexOf(key) !== index)).toEqual([])
  }
})

test("each place in the palette and in the menu of a note has one command", () => {
  for (const placeOf of [
    ({ palette }: AppCommandRow) => palette?.place,
    ({ noteMenu }: AppCommandRow) => noteMenu,
  ]) {
    const places = appCommandRows.flatMap(([, row]) => placeOf(row) ?? [])
    // Without this, a list that came out empty would pass as free of duplicates.
    expect(places.length).toBeGreaterThan(10)
    expect(new Set(places).size).toBe(places.length)
  }
})
