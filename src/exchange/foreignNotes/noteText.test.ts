/*
 * Runs whole files through `readMarkdownNote`, then turns the fields it leaves over back into
 * code, so that each line of a head must turn up as an alias, a tag or leftover text.
 */
import { expect, test } from "vitest"
import { fieldsAsCode } from "./noteFields.ts"
import { readMarkdownNote } from "./noteText.ts"

/** The text above a note, with the aliases, the tags and the rest that are read from it. */
const heads: readonly (readonly [string, readonly string[], readonly string[], string])[] = [
  ['aliases: ["Roe, Ada", b]\ntags:\n- to read\n- "#a"', ["Roe, Ada", "b"], ["to read", "a"], ""],
  ["Title: Mine\nTags: #x y\n\"Alias\": 'it''s'", ["it's", "Mine"], ["x", "y"], ""],
  ["title: A: b\nno field\nkey:value", ["A: b"], [], "no field\nkey:value"],
  ["title: >-\n  One\n  two\ntags: {a: b}", [], [], "title: >-\n  One\n  two\ntags: {a: b}"],
  ["by:\n  name: Ada\nkey: 1\nkey: 2", [], [], "by:\n  name: Ada\nkey: 1\nkey: 2"],
  ["# Page\ntags: [q]\n# More\nx: 1 # yes", [], ["q"], "# Page\n# More\nx: 1 # yes"],
]

test.each(heads)("nothing above a note's text is lost: %j", (head, aliases, tags, rest) => {
  const { fields = [], ...note } = readMarkdownNote("a.md", `---\n${head}\n---\nText`)
  // The file's name gives the title, so a written one such as "Mine" goes behind the aliases.
  expect(note).toEqual({ title: "a", aliases, tags, day: null, body: "Text" })
  // An empty `rest` expects no fence at all.
  expect(fieldsAsCode(fields)).toBe(rest && `\`\`\`yaml\n${rest}\n\`\`\`\n`)
})

test("a text between two lines is a text", () => {
  const text = "---\nOnce upon a time\n\nNote: it ends.\n---\nAfter"
  // The first line has no colon and so is no field, which makes even the dashes part of the body.
  expect(readMarkdownNote("a.md", text)).toMatchObject({ fields: [], body: text })
})

test("a title that can't be the name of a file is the one in the text", () => {
  const titleOf = (path: string, text: string) => readMarkdownNote(path, text).title
  expect(titleOf("x/Why- (2).md", "# Why?\nSo")).toBe("Why?")
  // "Report" needs no replaced characters, so the heading doesn't outrank the file's name and
  // "(2)" stays.
  expect(titleOf("Report (2).md", "# Report\nSo")).toBe("Report (2)")
  const id = "0f3e0c1b2d3e4f5061728394a5b6c7d8"
  expect(titleOf(`A long ${id}.md`, "# A long: way\nSo")).toBe("A long: way")
  // Without a heading, the name without its id is left.
  expect(titleOf(`Trip ${id}.md`, "So")).toBe("Trip")
})
