/*
 * Checks that a template choice is kept while it is blank or still owned, and otherwise falls back
 * to the official template.
 */
import { expect, test } from "vitest"
import { resolveTemplateChoice, setOfficialTemplates } from "./definitionStores.ts"

test.each([
  ["blank", "blank"],
  ["mine", "mine"],
  ["deleted since", "official"],
  [null, "official"],
])("the template for new pages when %s was chosen", (stored, expected) => {
  setOfficialTemplates([{ name: "Page", scopes: ["page"], blocks: [] }])
  expect(resolveTemplateChoice("page", stored, ["mine"])).toBe(expected)
  // The only official template covers pages, so tags fall back to blank.
  expect(resolveTemplateChoice("tag", "deleted since", ["mine"])).toBe("blank")
})
