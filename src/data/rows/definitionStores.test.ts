/*
 * Checks the fallbacks for a stored template choice and for guessing a database's class by its
 * name.
 */
import { expect, test } from "vitest"
import { classForDatabaseName } from "./classForDatabaseName.ts"
import { resolveTemplateChoice, setOfficialTemplates } from "./definitionStores.ts"

test.each([
  ["blank", "blank"],
  ["mine", "mine"],
  ["deleted since", "official"],
  [null, "official"],
])("the template for new pages when %s was chosen", (stored, expected) => {
  setOfficialTemplates([{ name: "Page", scopes: ["page"], blocks: [] }])
  expect(resolveTemplateChoice("page", stored, ["mine"])).toBe(expected)
  // No official template covers tags here, so a deleted choice ends at "blank".
  expect(resolveTemplateChoice("tag", "deleted since", ["mine"])).toBe("blank")
})

test.each([
  ["Recipes", "recipe"],
  [" recipes ", "recipe"],
  ["Movies of 2024", "movie"],
  ["Books", null],
  ["  ", null],
])("guesses the class that a database named %j shows", (name, expected) => {
  const candidates = [
    { id: "movie", name: "Film" },
    { id: "recipe", name: "Recipes" },
  ]
  // "Movies of 2024" is nobody's name but fits the movie pattern. "Books" fits one too, yet gives
  // null because no candidate has the id "book".
  const keywords = [
    ["book", /books/i],
    ["movie", /movies/i],
  ] as const
  expect(classForDatabaseName(name, candidates, keywords)).toBe(expected)
})
