/*
 * Saves and loads layouts through a localStorage built on a map, so that the exact text under each
 * key can be compared. The map is emptied before each test, whereas the layouts of single notes
 * sit in the module's own memory, outside that map.
 */
import { beforeEach, expect, test, vi } from "vitest"
import {
  getLocalLayout,
  loadGraphPositions,
  parseSavedPositions,
  putLocalLayout,
  saveGraphPositions,
} from "./savedPositions.ts"

const key = "plenk-os:graph-positions"
const stored = new Map<string, string>()

beforeEach(() => {
  stored.clear()
  vi.stubGlobal("localStorage", {
    getItem: (name: string) => stored.get(name) ?? null,
    setItem: (name: string, text: string) => stored.set(name, text),
    removeItem: (name: string) => stored.delete(name),
  })
})

test("places are kept in whole numbers, those of each shape by themselves", () => {
  saveGraphPositions(
    [
      ["a", { x: -2.5, y: 2.5 }],
      ["b", { x: Number.NaN, y: 0 }],
    ],
    0.12345,
  )
  // Math.round takes halves upwards, so -2.5 becomes -2 and 2.5 becomes 3. Note b is left out, as
  // NaN is no place.
  expect(stored.get(key)).toBe('{"v":4,"p":{"a":[-2,3]},"a":0.123}')
  saveGraphPositions([["a", { x: 1, y: 2, z: 3 }]], 0, "3d")
  expect(stored.get(`${key}:3d`)).toBe('{"v":4,"p":{"a":[1,2,3]},"l":2}')
  expect(loadGraphPositions("3d")).toEqual({
    positions: new Map([["a", { x: 1, y: 2, z: 3 }]]),
    alpha: 0,
    law: 2,
  })
  expect(loadGraphPositions("brain").positions.size).toBe(0)
})

test("an older brain is found until a new one is saved", () => {
  stored.set(`${key}:brain1`, '{"v":4,"p":{"a":[1,2]}}')
  expect(loadGraphPositions("brain").positions.get("a")).toEqual({ x: 1, y: 2 })
  // Saving a brain removes the older records before it writes, and writes nothing if one of them
  // can't be removed.
  saveGraphPositions([], 0, "brain")
  expect([...stored.keys()]).toEqual([`${key}:brain`])
})

test.each([
  ["not JSON", "{", 0, 0],
  ["another version", '{"v":3,"p":{"a":[1,2]}}', 0, 0],
  ["no places", '{"v":4,"p":[]}', 0, 0],
  ["broken places", '{"v":4,"p":{"a":[1,"2"],"b":[1,2,"3"],"c":null},"a":1}', 1, 1],
  ["a senseless heat", '{"v":4,"p":{"a":[1,2]},"a":1.5}', 1, 0],
])("reads what it can of a record with %s", (_, text, size, alpha) => {
  const layout = parseSavedPositions(text)
  expect([layout.positions.size, layout.alpha]).toEqual([size, alpha])
})

test("the graphs of the last forty notes are remembered", () => {
  for (let i = 0; i <= 40; i++) {
    putLocalLayout(`${i}`, new Map())
    getLocalLayout("0")
  }
  // The 41st layout pushes out the oldest one. Reading 0 in each round does not keep it, since
  // only putting a layout moves it to the end.
  expect([getLocalLayout("0"), getLocalLayout("1")]).toEqual([undefined, new Map()])
})
