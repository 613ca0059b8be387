// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest"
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

afterEach(() => {
  vi.unstubAllGlobals()
})

/** "Ctrl+Shift+KeyF" as the keyboard sends it. */
const press = (keys: string, more: KeyboardEventInit = {}) => {
  const parts = keys.split("+")
  const code = parts.at(-1)!
  return new KeyboardEvent("keydown", {
    code,
    key: code.replace(/^Key/, "").toLowerCase(),
    metaKey: parts.includes("Meta"),
    ctrlKey: parts.includes("Ctrl"),
    altKey: parts.includes("Alt"),
    shiftKey: parts.includes("Shift"),
    ...more,
  })
}

test("the desktop shell has seven shortcuts more, and every text is there", () => {
  const registry = buildShortcutRegistry(true, "mac")
  expect(registry).toHaveLength(124)
  expect(buildShortcutRegistry(false, "mac")).toHaveLength(117)
  const texts = registry.flatMap(({ group, label, context }) => [group, label, context])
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
  expect(matchesCombination(press(keys, { isComposing: true }), combination, platform)).toBe(false)
})

test("a modifier alone is a key of fly mode", () => {
  const shift = press("Shift", { code: "ShiftLeft", key: "Shift" })
  expect(matchesShortcut("graphFlyUpDown", shift, "mac")).toBe(true)
})

test("closing tabs has other keys in each place, and none on Windows", () => {
  const closes = (keys: string, platform: "mac" | "windows") =>
    matchesShortcut("closeTabAnywhere", press(keys), platform)
  expect([closes("Ctrl+KeyW", "windows"), closes("Ctrl+KeyW", "mac")]).toEqual([false, true])
  expect(closes("Meta+KeyW", "mac")).toBe(false)
  expect(matchesShortcut("appSettings", press("Meta+Comma"), "mac")).toBe(false)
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
  expect(find("Meta+KeyK")).toEqual([null, null])
  expect(handledShortcutId(press("Ctrl+Alt+Period"), "windows")).toBe("zoomIn")
})

test("two keys make a sequence within a second and in one place", () => {
  const { press: type, reset } = createSequenceTracker()
  const both = (second: string, wait: number, place = "a") => {
    type(press("KeyG"), "a", "mac", 5000)
    expect([sequencePending(5999), sequencePending(6000)]).toEqual([true, false])
    return type(press(second), place, "mac", 5000 + wait)
  }
  expect(both("KeyS", 900)).toBe("shortcuts")
  expect(sequencePending(5950)).toBe(false)
  expect(both("KeyG", 10)).toBe("goGraph")
  expect(both("KeyS", 1200)).toBeNull()
  expect(both("KeyS", 10, "b")).toBeNull()
  expect(both("Shift+KeyS", 10)).toBeNull()
  type(press("KeyG"), "a", "mac", 5000)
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

test("no two commands of a layer share their keys", () => {
  const rows: CommandRow[] = Object.values(commandTable)
  const layers: ((row: CommandRow) => boolean | undefined)[] = [
    row => row.handled,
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
    expect(places.length).toBeGreaterThan(10)
    expect(new Set(places).size).toBe(places.length)
  }
})
