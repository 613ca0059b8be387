/*
 * Checks the three steps of completing an emoji: finding the name behind a colon, ranking the
 * entries for it, and putting the chosen emoji in its place.
 */
import { expect, test } from "vitest"
import {
  buildEmojiEntries,
  emojiQueryAtEnd,
  replaceEmojiQuery,
  searchEmoji,
} from "./emojiLookup.ts"

// A Latin name needs a letter first and a second character, so ":+1" and ":s" give null, while one
// Han character is enough.
test.each([
  [":smile", "smile"],
  ["so :+1", null],
  ["so :a1", "a1"],
  ["今天:笑", "笑"],
  ["今天：笑", null],
  ["好。:joy", "joy"],
  ["at 10:30", null],
  ["note:smile", null],
  [":s", null],
  [":smile ", null],
])("%j asks for %j", (text, query) => {
  expect(emojiQueryAtEnd(text)).toBe(query)
})

const record = (hexcode: string, label: string, tags: string[], order: number) => ({
  hexcode,
  emoji: hexcode,
  label,
  tags,
  order,
  group: 1,
  version: 1,
})

const english = [
  record("A", "red apple", ["fruit"], 3),
  record("B", "apple pie", ["dessert"], 4),
  record("C", "tree", ["apple"], 1),
  record("D", "Apple", [], 5),
  { ...record("E", "apple skin", [], 0), group: 2 },
]
const entries = buildEmojiEntries([record("A", "红苹果", ["水果"], 3)], english, true)

const found = (query: string, recent?: readonly string[]) =>
  searchEmoji(entries, query, recent)
    .map(({ emoji }) => emoji)
    .join("")

// For "apple", D equals the label, B starts with it, C has it as a tag and A only contains it. E
// is dropped for its group.
test("the best names come first, and before them what was used lately", () => {
  expect(found("apple")).toBe("DBCA")
  expect(found("apple", ["C", "x", "A"])).toBe("CADB")
  expect(found("水果")).toBe("A")
  expect(found("苹")).toBe("A")
  expect(entries.map(({ label }) => label)).toEqual(["红苹果", "apple pie", "tree", "Apple"])
})

test("the emoji takes the place of the typed name", () => {
  expect(replaceEmojiQuery("so :joy!", 7, "joy", "😂")).toEqual({ value: "so 😂!", caret: 5 })
  expect(replaceEmojiQuery("so joy", 6, "joy", "😂")).toEqual({ value: "so joy", caret: 6 })
})
