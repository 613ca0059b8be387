/*
 * Checks the counting of words at two levels: `countWords` on trees built from block specs, and
 * `countTextWords` on bare strings. The first covers which texts of a block count, the second
 * where a word begins and ends.
 */
import { expect, test } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { textToContent } from "#model/content/contentText.ts"
import { countTextWords, countWords } from "./wordCount.ts"

const text = (value: string, more: Partial<BlockSpec> = {}): BlockSpec => ({
  content: textToContent(value),
  ...more,
})

// A row holds its name, the expected number and then as many top blocks as it needs.
test.each<[name: string, words: number, ...blocks: BlockSpec[]]>([
  ["numbers, compounds and Chinese", 5, text("3.14 e-mail don’t 汉字")],
  ["Russian", 3, text("Привет, как-то дела")],
  ["Greek and Hebrew", 4, text("καλημέρα κόσμε צה״ל שלום")],
  ["Arabic and Persian", 4, text("السلام عليكم می‌خواهم بروم")],
  ["Hindi", 2, text("नमस्ते दुनिया")],
  ["Thai", 2, text("สวัสดีโลก")],
  [
    "everything below a line",
    4,
    text("one", { children: [text("two three", { collapsed: true })] }),
    text("four"),
  ],
  [
    "the cells of a table in place of its content",
    3,
    text("not this", {
      kind: "table",
      props: {
        cells: [
          [textToContent("a b"), []],
          [textToContent("c"), []],
        ],
      },
    }),
  ],
  [
    "a name beside the caption",
    4,
    text("my caption", { kind: "bookmark", props: { title: "Other words" } }),
  ],
  [
    "a name that is the caption only once",
    2,
    text("Other words", { kind: "bookmark", props: { title: "Other words " } }),
  ],
  [
    "links by what they show, references not at all",
    4,
    {
      content: [
        { type: "wikiLink", attrs: { id: "known", title: "old title of it" } },
        { type: "text", text: " a" },
        { type: "blockRef", attrs: { id: "b7-c8" } },
        { type: "text", text: "b" },
      ],
    },
  ],
])("counts %s", (_, words, ...blocks) => {
  // Only "known" has a present title, so its link counts as the 2 words of "New title", not the 4
  // of the old one. With "a" and "b" that makes 4; the reference between them adds none but keeps
  // them apart.
  const titleOf = (id: string) => (id === "known" ? "New title" : undefined)
  expect(countWords(treeFromSpecs(blocks, 0), null, titleOf)).toBe(words)
})

test("a zoomed block counts itself and what is below it", () => {
  const tree = treeFromSpecs(
    [text("out"), text("in", { id: "z", children: [text("and under")] })],
    0,
  )
  // "in", "and" and "under" make 3; "out" stands beside the zoomed block and is left out.
  expect(countWords(tree, "z")).toBe(3)
})

// "今天天气 very good" gives 4 characters and 2 words, so 6. "3.14.15" stays one word, and so does
// "v1.2". Keycaps go before the counting, which leaves only the bare 2 in their row.
test.each([
  ["", 0],
  ["今天天气 very good", 6],
  ["ひらがなカ 한국", 7],
  ["don't well-known l’été 3.14", 4],
  ["3.14.15 v1.2", 2],
  ["cafe\u0301 naïve", 2],
  ["1️⃣ *️⃣ 2", 1],
  ["- a - b … 。，", 2],
])("%j has %i words", (text, words) => {
  expect(countTextWords(text)).toBe(words)
})
