/*
 * Checks that the search finds ids in every piece of the table and in properties of both lengths,
 * in the order of writing.
 */
import { expect, test } from "vitest"
import { openTestStore } from "../../harness/simulatedDevice.ts"
import { finish } from "../fairness/groupCommit.ts"
import { objectsNaming } from "./namingObjects.ts"

test("objects are found by an id in their properties, also behind thousands of others and in long ones", () => {
  const { store, close } = openTestStore()
  const write = (id: string, properties: object) =>
    store.writeRow("objects", { id, space_id: "s", properties: JSON.stringify(properties) })
  const long = "x".repeat(20_000)
  store.transaction(() => {
    write("first", { tags: ["wanted"] })
    // With pieces of 1000 objects, the three rows after these fall into the third piece.
    for (let count = 0; count < 2500; count++) write(`other ${count}`, { tags: ["other"] })
    write("long", { long, tags: ["wanted"] })
    // Properties over 10,000 bytes pass the first query unsearched, so only the second can drop
    // this row.
    write("long other", { long })
    write("last", { tags: ["wanted"] })
  })
  expect(finish(objectsNaming(store, "s", '"wanted"'))).toEqual(["first", "long", "last"])
  close()
})
