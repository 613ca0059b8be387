/*
 * Checks the order of title matches: the exact title first, shorter prefixes before longer ones,
 * then titles that merely contain the query; blank queries find nothing.
 */
import { expect, test } from "vitest"
import { rankGraphMatches } from "./GraphFindPopover.tsx"

test("the same title comes first, then shorter ones that begin with it", () => {
  const titles = ["My plan", "Planning", "plan", "Plans", "Other"]
  const found = rankGraphMatches(
    titles.map(title => ({ title })),
    " PLAN ",
  )
  expect(found.map(({ title }) => title)).toEqual(["plan", "Plans", "Planning", "My plan"])
  expect(rankGraphMatches([{ title: "a" }], " ")).toEqual([])
})
