import { expect, test } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { contentDisplayText } from "#model/content/contentText.ts"
import { isFileName } from "../markdown/linkTitles.ts"
import { readUsualDay } from "./dayNames.ts"
import { folderReaders } from "./folderNotes.ts"
import { type NoteLinks, noteBlocks } from "./noteBlocks.ts"

const links: NoteLinks = {
  // Only names ending in ".png" count as pictures, so "![[deed.pdf#page=2]]" finds none and stays
  // as it is written.
  image: target => (target.endsWith(".png") ? { assetId: target, mime: "", bytes: 0 } : null),
  file: () => null,
  note: name => (isFileName(name) ? null : name),
  tag: name => name,
  titleOf: id => id,
  // Shortens an id to its first letter, which then stands before the block's kind in the expected
  // lines.
  block: id => id.slice(0, 1),
  marked: () => null,
  heading: () => null,
  ownHeading: () => null,
  missing: () => {},
}

/**
 * Each level adds two blanks. A line break within a block stays inside its string, and a picture
 * without a caption leaves just "image", as the end is trimmed.
 */
const linesOf = (blocks: readonly BlockSpec[], indent = ""): string[] =>
  blocks.flatMap(({ kind = "text", content, id, children = [] }) => [
    `${indent}${id ? `${id}: ` : ""}${kind} ${contentDisplayText(content, title => title)}`.trimEnd(),
    ...linesOf(children, `${indent}  `),
  ])

const read = (source: "logseq" | "obsidian", text: string): string[] => {
  const { bullets, readNote } = folderReaders[source]
  const { body } = readNote("a.md", text, readUsualDay)
  return linesOf(noteBlocks(body, links, { bullets, markup: "markdown" }))
}

test.each([
  ["![](a.png)\n*Boat*", ["image", "text Boat"]],
  [
    "Map: ![](a.png)\nPlan:\n![](b.png) ![](c.png)\nEnd",
    ["text Map:", "image", "text Plan:", "image", "image", "text End"],
  ],
  ["Press ![](a.png) twice\nor more", ["text Press  twice\nor more", "image"]],
  ["# ![](a.png) Boat", ["h1 Boat", "image"]],
  [
    "- ![](a.png) Boat\n  ![](b.png)\n  sails",
    ["bullet Boat", "  image", "  image", "  text sails"],
  ],
  ["![[deed.pdf#page=2]]", ["text ![[deed.pdf#page=2]]"]],
  ["![Boat](my boats/a (1).png) ![](b.png 'Oar')", ["image Boat", "image"]],
  [
    "![](https://www.youtube.com/watch?v=dQw4w9WgXcQ)\n![](https://x.com/a/status/15805488)",
    ["video", "tweet"],
  ],
])("pictures and files stand where their writer has put them: %j", (text, lines) => {
  expect(read("obsidian", text)).toEqual(lines)
})

/**
 * The first letters differ so that the shortened ids stay distinct, and all are hexadecimal
 * digits, which the patterns for ids require.
 */
const ids = ["a", "b", "c", "d"].map(letter => `${letter}5a1f0aa-1111-4222-8333-444455556666`)

test("the blocks of an outliner keep their ids, whatever they hold", () => {
  const page = `- ## Aims
  id:: ${ids[0]}
	- sail
- ![Boat](a.png)
  id:: ${ids[1]}
- id:: ${ids[2]}
  \`\`\`
  - TODO ^^code^^
  \`\`\`
- id:: ${ids[3]}
  #+BEGIN_QUOTE
  One

  Two
  #+END_QUOTE
  said Ann
- See [them](((${ids[0]}))), ^^soon^^`
  expect(read("logseq", page)).toEqual([
    "a: h2 Aims",
    "  text sail",
    "b: image Boat",
    "c: code - TODO ^^code^^",
    "d: quote One\nTwo",
    "  text said Ann",
    "text See them (((a))), soon",
  ])
})

// In the second case, withNestedLists moves b from column 1 to 2, where the text of a begins, and
// c from column 2 to 4. The item d at column 0 closes all three.
test.each([
  ["1. Wash\n  - with soap\n2. Dry", ["numbered Wash", "  bullet with soap", "numbered Dry"]],
  ["- a\n - b\n  - c\n- d", ["bullet a", "  bullet b", "    bullet c", "bullet d"]],
  [
    "1. a\n\t- b\n\n\t  more\n\t\t- c\n2. d",
    ["numbered a", "  bullet b", "    text more", "    bullet c", "numbered d"],
  ],
  ["- a\n      - b\n- ```\n  - c\n  ```", ["bullet a", "  bullet b", "code - c"]],
  ["1. a\n  ```\n  - c\n    d\n  ```", ["numbered a", "code - c\n  d"]],
  ["- a\n\nb\n\n    - c", ["bullet a", "text b", "code - c"]],
])("an item that stands further right is below the one above it: %j", (text, lines) => {
  expect(read("obsidian", text)).toEqual(lines)
})

// The text of b begins at column 4, so "far" at column 6 keeps two blanks and "more" keeps none.
// The tab before "Box" counts as four.
test("a plain text keeps its indentation, and has neither code nor emphasis", () => {
  const text = "Sources\n~~~~~~~\n    *State* archive\n\tBox 12\n\n- a\n  - b\n    more\n      far"
  expect(linesOf(noteBlocks(text, links, { bullets: true, markup: "plain" }))).toEqual([
    "text Sources\n~~~~~~~\n    *State* archive\n    Box 12",
    "bullet a",
    "  bullet b\nmore\n  far",
  ])
})
