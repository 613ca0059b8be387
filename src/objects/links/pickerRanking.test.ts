/*
 * Checks the order in which pickers offer objects, using small records whose last update stands in
 * for their last use. One test covers the lists shown without a query, the other the ranking for a
 * query and the exact match of names. Results are compared as titles joined by spaces, so a
 * failure shows the whole order.
 */
import { expect, test } from "vitest"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { hasExactTitleMatch, rankObjectMatches, tagPickerLists } from "./pickerRanking.ts"

/**
 * The title doubles as the id, so the lists of recent ids below can name objects by title.
 */
const object = (title: string, lastUpdated = 0, aliases: readonly string[] = []): ObjectRecord => ({
  id: title,
  title,
  objectClassId: "RootTag",
  properties: { aliases },
  createdAt: 0,
  lastUpdated,
})

const recency = ({ lastUpdated }: ObjectRecord) => lastUpdated
const titles = (objects: readonly ObjectRecord[]) => objects.map(({ title }) => title).join(" ")

test("the recent ones come first, filled up with those used last", () => {
  const candidates = [object("c"), object("a"), object("used", 2), object("later", 3), object("b")]
  // "gone" has no candidate and is skipped. "b" leads as an explicit recent choice, then "later"
  // (3) and "used" (2) follow by use. The objects with 0 go to the rest by title.
  const { recent, rest } = tagPickerLists(candidates, ["gone", "b"], recency)
  expect([titles(recent), titles(rest)]).toEqual(["b later used", "a c"])
})

test("what matches equally well comes in the order of use", () => {
  const candidates = [
    object("other", 9, ["apple pie"]),
    object("pineapple", 9),
    object("apple tree"),
    object("apple cake", 5),
  ]
  const found = (recent: string[]) =>
    titles(rankObjectMatches(candidates, "Apple", recent, recency))
  // The closeness of the match outweighs use: "other" matches only by its alias and "pineapple"
  // only inside the word, so both stay behind although their 9 is the highest.
  expect(found([])).toBe("apple cake apple tree other pineapple")
  // Between equal matches, a recent choice beats a later use, here 0 against 5.
  expect(found(["apple tree"])).toBe("apple tree apple cake other pineapple")
  // Full-width letters and case make no difference, and an alias counts like a title.
  expect(hasExactTitleMatch(candidates, "ＡＰＰＬＥ pie")).toBe(true)
  expect(hasExactTitleMatch(candidates, "apple")).toBe(false)
})
