/*
 * Drives the persistent map and a plain `Map` through the same random changes and compares them,
 * then checks that versions kept on the way are unharmed and that their differences from the last
 * map are exact. A second test forces two keys onto one hash, which random keys would hardly ever
 * do.
 */
import { expect, test } from "vitest"
import { createRandom } from "../../../harness/random.ts"
import { diffMaps, PersistentMap } from "./persistentMap.ts"

test("random changes agree with a plain map, old versions stay, and differences are exact", () => {
  const { next: random, below } = createRandom(7)
  let map = PersistentMap.empty<number>()
  const model = new Map<string, number>()
  const kept: { map: PersistentMap<number>; model: Map<string, number> }[] = []
  for (let round = 0; round < 400; round++) {
    const editor = map.edit()
    for (let i = 0; i < 1 + random() * 20; i++) {
      const key = `k${below(900)}`
      if (random() < 0.4) {
        expect(editor.delete(key)).toBe(model.delete(key))
      } else {
        const value = below(5)
        editor.set(key, value)
        model.set(key, value)
      }
      expect(editor.get(key)).toBe(model.get(key))
    }
    // Half of the rounds also call `set` on the finished map, which copies the path instead of
    // changing an editor's own nodes in place.
    const next = random() < 0.5 ? editor.finish() : editor.finish().set("single", round)
    if (next.has("single")) model.set("single", next.get("single")!)
    map = next
    // The model is changed in place and so must be copied, while the map can be kept as it is.
    if (round % 40 === 0) kept.push({ map, model: new Map(model) })
  }
  for (const version of kept) {
    expect(version.map.size).toBe(version.model.size)
    expect(new Map(version.map)).toEqual(version.model)
    const changed = new Map<string, [number | undefined, number | undefined]>()
    diffMaps(version.map, map, (key, a, b) => changed.set(key, [a, b]))
    for (const key of new Set([...version.model.keys(), ...model.keys()])) {
      const [a, b] = [version.model.get(key), model.get(key)]
      expect(changed.get(key)).toEqual(a === b ? undefined : [a, b])
    }
  }
})

test("keys with equal hashes live side by side", () => {
  // Found by search: these two texts have the same 32-bit hash.
  const seen = new Map<number, string>()
  // Has to give the same numbers as the map's own hash. If the two differed, the pair found here
  // would no longer share a leaf chain, and the test would pass without reaching that code.
  const hash = (key: string) => {
    let h = 0x811c9dc5
    for (let i = 0; i < key.length; i++) h = Math.imul(h ^ key.charCodeAt(i), 0x01000193)
    return (h ^ (h >>> 15)) >>> 0
  }
  let pair: [string, string] | null = null
  for (let i = 0; !pair; i++) {
    const key = i.toString(36)
    const other = seen.get(hash(key))
    if (other) pair = [other, key]
    seen.set(hash(key), key)
  }
  let map = PersistentMap.from([
    [pair[0], 1],
    [pair[1], 2],
  ])
  expect([map.get(pair[0]), map.get(pair[1]), map.size]).toEqual([1, 2, 2])
  // Both calls rebuild the chain of leaves, and each must leave the other key's entry alone.
  map = map.set(pair[0], 3).delete(pair[1])
  expect([...map]).toEqual([[pair[0], 3]])
})
