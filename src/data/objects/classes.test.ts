/*
 * The tests change classes through the page and compare three places that have to agree: the store
 * of classes, the loaded notes and the database. Some make a write fail or put a newer value into
 * the database behind the page's back, to see what is rolled back and what is kept.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { addProperty } from "#model/objects/classEditing.ts"
import { testDevices } from "../../../harness/testDevices.ts"

const { openDevice } = testDevices()

test("a class is stored, cleans its objects and goes only when nothing uses it", async () => {
  const { data } = await openDevice()
  const created = await data.createClass(" Recipe ")
  expect(created?.name).toBe("Recipe")
  const classId = created!.id
  const dish = data.newObjectRecord("Soup", classId, { p: 4, other: 1 })
  await data.persistNewObject(dish)
  // The cleanup rewrites the notes by property id: {p: 4, other: 1} becomes {other: 1}.
  expect(await data.persistClass(created!, { type: "removeProperty", propertyId: "p" })).toBe(true)
  const { objects } = data.outlineStore.getState()
  expect(objects.get(dish.id)?.properties).toEqual({ other: 1 })
  expect(await data.renameClass(classId, "Dish")).toBe(true)
  // Reading the classes again replaces those of the page, so the new name must come from the
  // database.
  await data.loadClasses()
  expect(data.storedClassesStore.getState().stored.get(classId)?.name).toBe("Dish")

  // The dish still has this class. Once it is a concept, the database note below is what holds the
  // class back.
  expect(await data.removeClass(classId)).toBe(false)
  await data.updateObjectFields(dish.id, { objectClassId: classIds.concept })
  const database = data.newObjectRecord("All dishes", classIds.database, {
    database: { classIds: [classId] },
  })
  await data.persistNewObject(database)
  expect(await data.removeClass(classId)).toBe(false)
  expect(data.outlineStore.getState().saveError).toMatchObject({
    params: { v0: { code: "errors.classUsedByDatabase" } },
  })
  await data.trashObject(database.id)
  await data.deleteTrashedObject(database.id)
  expect(await data.removeClass(classId)).toBe(true)
  expect(data.storedClassesStore.getState().stored.size).toBe(0)
})

test("a class that could not be written is as it was, with the values of its notes", async () => {
  const { data } = await openDevice()
  const recipe = (await data.createClass("Recipe"))!
  const dish = data.newObjectRecord("Soup", recipe.id, { p: 4 })
  await data.persistNewObject(dish)
  const { saveClass } = data.dataStore
  // Writes of the recipe fail and those of other classes go through, so one failure can meet one
  // success.
  data.dataStore.saveClass = args =>
    args.row.id === recipe.id ? Promise.reject(new Error("disk full")) : saveClass(args)
  // Not awaited: `persistClass` changes the page before its first wait, so the value is already
  // gone at the next check.
  const renaming = data.persistClass(
    { ...recipe, name: "Dish" },
    { type: "removeProperty", propertyId: "p" },
  )
  const valuesOf = () => data.outlineStore.getState().objects.get(dish.id)?.properties
  expect(valuesOf()).toEqual({})
  // Wine is added while the renaming is under way. The rollback puts back one class by its id, not
  // the whole map, and so Wine stays.
  const [renamed, other] = await Promise.all([renaming, data.createClass("Wine")])
  expect(valuesOf()).toEqual({ p: 4 })
  expect(renamed).toBe(false)
  const names = [...data.storedClassesStore.getState().stored.values()].map(({ name }) => name)
  expect(names.sort()).toEqual(["Recipe", other!.name])
})

test("whoever edits a class or a choice keeps what others have added and the page doesn't show yet", async () => {
  const { data } = await openDevice()
  const recipe = (await data.createClass("Recipe"))!
  const definition = JSON.stringify(addProperty(recipe, "time", "number", "Time"))
  // Written straight to the database, so the page still holds the recipe without Time when it
  // renames it.
  await data.dataStore.saveClass({ row: { id: recipe.id, definition } })
  expect(await data.renameClass(recipe.id, "Dish")).toBe(true)
  const stored = (await data.readClasses()).get(recipe.id)
  expect([stored?.name, stored?.properties.at(-1)?.name]).toEqual(["Dish", "Time"])

  await data.defaultTemplates.load()
  const choices = { key: "defaultTemplates", scope: "space" } as const
  // The choice for RootNote likewise arrives after the page has loaded its choices, and must
  // outlast the next one made here.
  await data.dataStore.setSetting({ ...choices, value: '{"RootNote":"blank"}' })
  await data.setDefaultTemplate(recipe.id, "blank")
  const { value } = await data.dataStore.getSetting(choices)
  expect(JSON.parse(value!)).toEqual({ RootNote: "blank", [recipe.id]: "blank" })
})
