/*
 * Compares the incremental groups of `groupObjects` with groups counted from scratch, over 300
 * rounds of random edits. One grouping function serves all rounds, so a mistake in the state it
 * carries along shows up in a later comparison.
 */
import { expect, test } from "vitest"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { createRandom } from "../../../harness/random.ts"
import { groupObjects, type Objects } from "./objectGroups.ts"
import type { ObjectRecord } from "./objectRecord.ts"

const keysOf = ({ title }: ObjectRecord) => title.split(" ")

test("groups that follow random changes are those that a look at all objects finds", () => {
  const { below } = createRandom(11)
  let language = "en"
  const groupsOf = groupObjects(
    object => keysOf(object).map(key => `${language}:${key}`),
    () => language,
  )
  const some = (): ObjectRecord => ({
    id: `note${below(60)}`,
    title: Array.from({ length: 1 + below(3) }, () => `word${below(9)}`).join(" "),
    objectClassId: "RootPage",
    properties: {},
    createdAt: 0,
    lastUpdated: 0,
  })
  let objects: Objects = PersistentMap.empty()
  const older: Objects[] = []
  for (let round = 0; round < 300; round++) {
    const next = objects.edit()
    // Counts down to zero inclusive, so each round makes at least one edit.
    for (let n = below(5); n >= 0; n--) {
      const object = some()
      if (below(3)) next.set(object.id, object)
      else next.delete(object.id)
    }
    objects = next.finish()
    older.push(objects)
    // From here keys such as "en:word3" must become "de:word3", even for objects that didn't
    // change.
    if (round === 150) language = "de"
    // Sometimes somebody asks about an earlier state.
    const asked = below(4) ? objects : older[below(older.length)]!
    const expected = new Map<string, Set<ObjectRecord>>()
    for (const object of asked.values()) {
      for (const key of keysOf(object).map(each => `${language}:${each}`)) {
        expected.set(key, (expected.get(key) ?? new Set()).add(object))
      }
    }
    const groups = groupsOf(asked)
    // Sets leave the order within a group out of the comparison, but a group left behind empty
    // would still fail as an extra key.
    expect(new Map(Array.from(groups, ([key, group]) => [key, new Set(group.values())]))).toEqual(
      expected,
    )
  }
})
