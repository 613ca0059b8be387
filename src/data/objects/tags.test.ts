/*
 * Tests that tags keep a complete tree of parents, whether they are made by title, renamed or
 * found already stored without parents. Some tags are written in the background, so those tests
 * wait for the expected state before they compare titles.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice } = testDevices()

const tagsOf = ({ data }: TestClient) =>
  [...data.outlineStore.getState().objects.values()]
    .filter(({ objectClassId }) => objectClassId === classIds.tag)
    .map(({ title }) => title)
    .sort()

test("a tag comes with all tags above it, each once", async () => {
  const client = await openDevice()
  const { data } = client
  // Spaces and empty segments are dropped, so both calls mean "a/b/c", and running together they
  // must still end at one tag.
  const [first, second] = await Promise.all([data.ensureTag("a / b//c"), data.ensureTag("a/b/c")])
  expect(first.id).toBe(second.id)
  // Answers at once and writes later, hence the wait for seven tags.
  data.tagFinder.ensure("a/b/d")
  data.tagFinder.ensure("x/y/z")
  await waitUntil(() => tagsOf(client).length === 7)
  expect(tagsOf(client)).toEqual(["a", "a/b", "a/b/c", "a/b/d", "x", "x/y", "x/y/z"])
  expect(data.tagFinder.find("A/B/C")).toBe(first.id)
})

test("a parent that is an alias leads to the tag that has it", async () => {
  const client = await openDevice()
  const { data } = client
  const travel = await data.ensureTag("Travel")
  await data.updateObjectFields(travel.id, { properties: { aliases: ["Trips"] } })
  expect(data.tagPath("trips / Japan")).toBe("Travel/Japan")
  // The aliases of the excepted tag are passed over, so "trips" stays as typed.
  expect(data.tagPath("trips/Japan", travel.id)).toBe("trips/Japan")
  const japan = await data.ensureTag("Japan")
  // The alias becomes "Travel", and the missing "Travel/Asia" is created.
  expect(await data.updateObjectFields(japan.id, { title: " Trips/Asia/ Japan" })).toBe(true)
  await waitUntil(() => data.findTag("Travel/Asia"))
  expect(tagsOf(client)).toEqual(["Travel", "Travel/Asia", "Travel/Asia/Japan"])
})

test("missing parents of the whole space are made from the top down", async () => {
  const { data } = await openDevice()
  for (const title of ["a/b/c", "a/d", "e"]) {
    await data.persistNewObject(data.newObjectRecord(title, classIds.tag))
  }
  const created: unknown[] = []
  // Listens only from here on, so the three tags stored above aren't recorded.
  data.onAnyEvent((_, { objectId }) => {
    created.push(data.outlineStore.getState().objects.get(objectId as string)?.title)
  })
  expect(await data.ensureTagParents()).toBe(2)
  // "a" is missing for two tags but made once, and before "a/b", which is deeper.
  expect(created).toEqual(["a", "a/b"])
})
