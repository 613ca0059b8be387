/*
 * Checks the wording a merge shows for a value, one row for each form: linked ids, option ids, a
 * preset cover, a layout and an icon.
 */
import { expect, test } from "vitest"
import { setLanguage } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { authorProperty, maturityProperty } from "#model/objects/builtinProperties.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { setObjects } from "#model/store/outlineStore.ts"
import { conflictValueText } from "./conflictValueText.ts"

const book = newObjectRecord("Emma", classIds.book)

test.each([
  ["linked notes by their titles", authorProperty.id, ["p", "gone"], "Jane Austen, gone"],
  ["options by their names", maturityProperty.id, [maturityProperty.options[1]!.id], "sprout"],
  ["a colour as cover", "cover", { preset: "teal", y: 50 }, "Teal"],
  ["a layout by its name", "layout", "document", "Document"],
  ["an icon", "icon", "📗", "📗"],
])("a merge shows %s", (_, key, value, text) => {
  setLanguage("en")
  // Only "p" is in the store, so "gone" has no title to show and appears as its id, which gives
  // "Jane Austen, gone".
  setObjects([newObjectRecord("Jane Austen", classIds.person, {}, "p")])
  expect(conflictValueText(book, key, value)).toBe(text)
})
