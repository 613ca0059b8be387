/*
 * Runs the real list of slash commands through the filter and compares the ids that come back, so
 * each test also depends on the order of the menu. `find` acts as in an empty block unless its
 * second argument says otherwise.
 */
import { expect, test } from "vitest"
import { translatorFor } from "#model/i18n/translate.ts"
import { filterSlashItems, slashItems } from "./slashItems.ts"
import { slashQuery } from "./triggers.ts"

const find = (query: string, blockEmpty = true) =>
  filterSlashItems(query, { blockEmpty }).map(({ id }) => id)

test("days are hidden until one types them, and a divider needs the block to itself", () => {
  const ids = slashItems.map(({ id }) => id)
  const always = ids.filter(id => !["today", "yesterday", "tomorrow"].includes(id))
  expect(find("")).toEqual(always)
  expect(find("", false)).toEqual(always.filter(id => id !== "divider"))
  expect(find(" ")).not.toContain("today")
  expect(find("to")).toEqual(expect.arrayContaining(["todo", "today", "tomorrow"]))
  expect(find("to")).not.toContain("yesterday")
  // All three day names contain "day", but hidden commands match only from the start of a word, so
  // the result is empty.
  expect(find("day")).toEqual([])
})

test.each([
  ["项目符号", ["bullet"]],
  ["項目符號", ["bullet"]],
  ["Bulleted", ["bullet"]],
  ["google docs", ["webembed"]],
  ["heading3", ["h3"]],
  ["codeblock", ["code"]],
  ["embedanote", ["embed"]],
  ["TS", ["callout", "diagram"]],
  ["drawing", ["diagram"]],
  ["zt", ["yesterday"]],
])("%s finds its rows in the order of the menu, whatever the language", (query, ids) => {
  expect(find(query)).toEqual(ids)
})

test("every name that the menu shows finds its row, typed without blanks", () => {
  const names = slashItems.map(({ id, labelKey }) => {
    const name = translatorFor("en")(labelKey).replaceAll(" ", "")
    // A name that finds its row becomes "", so a failure prints just the names that don't. If
    // `slashQuery` rejects the text, the word "nothing" is searched instead.
    return find(slashQuery(`/${name}`)?.query ?? "nothing").includes(id) ? "" : name
  })
  expect(names.filter(Boolean)).toEqual([])
})
