/*
 * Checks undo and redo of edits to note types against a device that opens anew in each test. A
 * step is recorded by going through the calls a user's edit makes, then changes are slipped in
 * past the history, as if they came from elsewhere. Undo must merge with those changes or refuse
 * and report why. Stored type names are read back asynchronously, while note values come straight
 * from the store in memory.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { addProperty, deleteClassProperty } from "#model/objects/classEditing.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice } = testDevices()

/** A type with a number, and a note that has one. */
const makeRecipes = async ({ data }: TestClient) => {
  const { id } = (await data.createClass("Recipe"))!
  await data.editClass(id, now => addProperty(now, "time", "number", "Time"))
  const soup = data.newObjectRecord("Soup", id, { time: 4 })
  await data.persistNewObject(soup)
  const stored = async () => (await data.readClasses()).get(id)
  return {
    id,
    soup: soup.id,
    value: () => data.outlineStore.getState().objects.get(soup.id)?.properties.time,
    namesOf: async () => {
      const own = (await stored())?.properties.filter(({ name }) => name) ?? []
      return [(await stored())?.name, ...own.map(({ name }) => name)]
    },
    /** Another device adds a property, which this page then reads. */
    addElsewhere: async (name: string) => {
      const definition = JSON.stringify(addProperty((await stored())!, name, "text", name))
      // Saved directly in the store and not through editClass, so no undo step is added and the
      // next undo still meets the user's own edit.
      await data.dataStore.saveClass({ row: { id, definition } })
      await data.loadClasses()
    },
  }
}

test("a deleted property comes back with its values, and what others have changed since stays", async () => {
  const client = await openDevice()
  const { data } = client
  const { id, value, namesOf, addElsewhere } = await makeRecipes(client)
  const cleanup = { type: "removeProperty", propertyId: "time" } as const
  // With the cleanup, the step also records the notes that have a time, before and after. That is
  // how undo can bring back the 4.
  await data.editClass(id, now => deleteClassProperty(now, "time"), { cleanup })
  expect(value()).toBeUndefined()
  await addElsewhere("Course")
  data.undo()
  expect(value()).toBe(4)
  expect(await namesOf()).toEqual(["Recipe", "Time", "Course"])
  // Course is in neither side of the step, so the merge keeps it and takes out only Time.
  data.redo()
  expect(value()).toBeUndefined()
  expect(await namesOf()).toEqual(["Recipe", "Course"])
})

test("a new property stays once a note of another device has a value for it, and undo says so", async () => {
  const client = await openDevice()
  const { data } = client
  const { id, soup, namesOf } = await makeRecipes(client)
  const refusals: string[] = []
  data.setHistoryFailureHandler(({ why }) => refusals.push(String(why)))
  await data.editClass(id, now => addProperty(now, "course", "text", "Course"))
  const note = data.outlineStore.getState().objects.get(soup)!
  // The step's own sides have no course value. Undo would drop the property and hide "Main", so it
  // answers at once that it no longer fits.
  data.upsertObjects([{ ...note, properties: { ...note.properties, course: "Main" } }])
  data.undo()
  expect(refusals).toEqual(["hasChanged"])
  expect(await namesOf()).toEqual(["Recipe", "Time", "Course"])
})

test("a deleted type comes back with its templates, and a new one goes unless others use it", async () => {
  const client = await openDevice()
  const { data } = client
  const { id } = (await data.createClass("Recipe"))!
  const template = data.newObjectRecord("Dinner", classIds.template, { templateFor: id })
  await data.persistNewObject(template, [{ content: [{ type: "text", text: "Ingredients" }] }])
  await data.setDefaultTemplate(id, template.id)
  const removal = data.removeClass(id)
  // Pressed while the type is still being deleted.
  data.undo()
  expect(await removal).toBe(true)
  const chosen = () => data.defaultTemplateChoice(id)
  // The restored templates are copies with new ids, so the default has to move from the old id to
  // the copy.
  await waitUntil(() => chosen() !== template.id && chosen() === data.ownTemplates(id)[0]?.id)
  const body = await data.loadTemplateBody(id, chosen()!)
  expect(JSON.stringify(body)).toContain("Ingredients")
  const types = async () => [...(await data.readClasses()).keys()]
  // Redo deletes the type only if its templates are all known to the step, which therefore has to
  // hold the ids of the copies.
  data.redo()
  await waitUntil(async () => !(await types()).length)
  expect(data.ownTemplates(id)).toEqual([])

  const wine = (await data.createClass("Wine"))!
  data.undo()
  await waitUntil(async () => !(await types()).length)
  data.redo()
  // Redo restored the type under its old id, so wine.id still works here.
  await data.persistNewObject(data.newObjectRecord("Merlot", wine.id))
  const refusals: unknown[] = []
  data.setHistoryFailureHandler(({ why }) => refusals.push(why))
  data.undo()
  // The definition is as the step left it, so the refusal comes later, from the deletion itself.
  await waitUntil(() => refusals.length)
  expect(refusals).toMatchObject([{ notNow: { issue: { code: "errors.classInUse" } } }])
  expect(await types()).toEqual([wine.id])
})
