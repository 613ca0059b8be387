/*
 * Checks the order `optionsFor` gives: a typed name ranks its exact match first, and no text keeps
 * the options as they were.
 */
import { expect, test } from "vitest"
import { optionsFor } from "./LabelOptions.tsx"

test.each([
  ["read", "Read, Reading, To read"],
  ["", "To read, Reading, Read"],
])("for %j the options are %s, as Enter takes the first", (typed, found) => {
  const options = ["To read", "Reading", "Read"].map(name => ({ id: name, name, color: "gray" }))
  expect(
    optionsFor(options, typed)
      .map(({ name }) => name)
      .join(", "),
  ).toBe(found)
})
