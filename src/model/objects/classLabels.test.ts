/*
 * Checks that type names collide whatever their letter case, and also with the names shown for
 * built-in types.
 */
import { afterEach, expect, test } from "vitest"
import { newCustomClass } from "./classDefinitions.ts"
import { freeTypeName, isTypeNameTaken } from "./classLabels.ts"
import { installCustomClasses } from "./classRegistry.ts"

// The registry is module state, so it is emptied after each test.
afterEach(() => installCustomClasses(new Map()))

test("a name counts once, in any letter case, and in the language that people see", () => {
  const own = ["Recipe", "Recipe 2"].map((name, index) => newCustomClass(`c${index}`, name, index))
  installCustomClasses(new Map(own.map(definition => [definition.id, definition])))
  expect([freeTypeName("recipe"), freeTypeName("Wine"), freeTypeName("书籍")]).toEqual([
    "recipe 3",
    "Wine",
    "书籍 2",
  ])
  // Leaving out `c0` frees its own name; leaving out `c1` does not.
  expect([isTypeNameTaken(" RECIPE ", "c0"), isTypeNameTaken("Recipe", "c1")]).toEqual([
    false,
    true,
  ])
})
