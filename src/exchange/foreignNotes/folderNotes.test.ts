/*
 * Checks where a file begins to count as too long. The texts are repeated as often as the limit
 * says, so the cases follow it when it changes.
 */
import { expect, test } from "vitest"
import { maxNoteLines } from "../importSources.ts"
import { isFileTooLong } from "./folderNotes.ts"

const times = (text: string, count: number) => text.repeat(count)

test.each([
  ["items of a list", "a.md", times("- x\n", maxNoteLines), "- x"],
  ["paragraphs", "a.txt", times("x\n\n", maxNoteLines), "x"],
  ["pictures in one line", "a.md", times("![](p.png)", maxNoteLines), "\n\nx"],
  ["items of an outline", "pages/a.md", times("- x\n  id:: 1\n", maxNoteLines), "- x"],
  ["fields with links", "a.md", `---\n${times("x: '[[y]]'\n", maxNoteLines)}---\n`, "x"],
  [
    "the text beside a drawing",
    "a.excalidraw.md",
    times("x\n\n", maxNoteLines),
    "x\n\n# Excalidraw Data\n",
  ],
])("one line more is too long: %s", (_, path, text, more) => {
  const source = path.startsWith("pages/") ? "logseq" : "obsidian"
  // The same text is tried at the limit and with one line more, so a count that is off by one
  // fails in either direction.
  expect([text, text + more].map(each => isFileTooLong(source, path, each))).toEqual([false, true])
})

test("the lines of a paragraph, of code and of a table are no lines of their own", () => {
  // Twice the limit in written lines, which still make one paragraph, one block of code and one
  // table.
  const count = 2 * maxNoteLines
  const texts = [
    times("x.\n", count),
    `\`\`\`\n${times("- x\n", count)}`,
    `|a|\n|-|\n${times("|.|\n", count)}`,
  ]
  expect(texts.map(text => isFileTooLong("obsidian", "a.md", text))).toEqual([false, false, false])
})
