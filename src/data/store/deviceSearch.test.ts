/*
 * Runs the offline line search on a test device: each test stores notes through the data layer,
 * searches them through the data store and checks the rows that come back.
 */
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
  // Both lines hold both words, but "cafeteria" only begins with one of them, so that line ranks
  // second. "a café" lacks the other word and drops out.
  expect(await found("muller cafe")).toEqual([lines[0], lines[1]])
  expect(await found("小明")).toEqual([lines[3]])
  expect(await found("tea")).toEqual([])
  await data.trashObject(made!.id)
  expect(await found("小明")).toEqual([])
})

test("no line on the device is left out, however old it is and however its letters are written", async () => {
  const { data } = await openDevice()
  const old = ["an IC₅₀ of 3", "Třebíč"].map(line => ({ content: textToContent(line) }))
  // The word is split over two spans, so the stored content nowhere holds it in one piece.
  const bold = [
    { type: "text" as const, text: "mor" },
    { type: "text" as const, text: "ning", marks: [{ type: "bold" as const }] },
  ]
  await data.createTitled("Old", classIds.page, {}, { specs: [...old, { content: bold }] })
  // These newer lines fill more than one piece of 2000. The stored old lines don't contain the
  // words as typed, so they sort behind and are reached only in the second piece.
  const specs = Array.from({ length: 2100 }, (_, n) => ({ content: textToContent(`Line ${n}`) }))
  await data.createTitled("New", classIds.page, {}, { specs })
  for (const query of ["IC50", "trebic", "morning"]) {
    expect((await data.dataStore.searchDevice({ query, limit: 9 })).rows, query).toHaveLength(1)
  }
})
