import { expect, test } from "vitest"
import { textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { testDevices } from "../../../harness/testDevices.ts"

const { openDevice } = testDevices()

test("lines on the device are found by all words, with or without accents, whole words first", async () => {
  const { data } = await openDevice()
  const lines = ["We met at the Café Müller", "cafeteria, Muller", "a café", "王小明来了"]
  const specs = lines.map(line => ({ content: textToContent(line) }))
  const { made } = await data.createTitled("Letters", classIds.page, {}, { specs })
  const found = async (query: string) =>
    (await data.dataStore.searchDevice({ query, limit: 9 })).rows.map(({ text }) => text)
  expect(await found("muller cafe")).toEqual([lines[0], lines[1]])
  expect(await found("小明")).toEqual([lines[3]])
  expect(await found("tea")).toEqual([])
  await data.trashObject(made!.id)
  expect(await found("小明")).toEqual([])
})
