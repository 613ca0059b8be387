/*
 * Checks which class the name of a new database suggests: a class of the same name, else one whose
 * keywords match.
 */
import { expect, test } from "vitest"
import { classForDatabaseName } from "./CreateDatabaseDialog.tsx"

test.each([
  ["Recipes", "recipe"],
  [" recipes ", "recipe"],
  ["Movies of 2024", "movie"],
  ["Books", null],
  ["  ", null],
])("guesses the class that a database named %j shows", (name, expected) => {
  // There is no "book" here, so "Books" matches a keyword but still gives null.
  const candidates = [
    { id: "movie", name: "Film" },
    { id: "recipe", name: "Recipes" },
  ]
  const keywords = [
    ["book", /books/i],
    ["movie", /movies/i],
  ] as const
  expect(classForDatabaseName(name, candidates, keywords)).toBe(expected)
})
