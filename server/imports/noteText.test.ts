/*
 * Feeds short notes and raw bytes to the note reader and compares whole results. The table's heads
 * go through `readMarkdownNote`, whose leftover fields `fieldsAsCode` writes back as YAML, so each
 * line must turn up as a name, a tag or leftover text. The byte tests call the decoders directly.
 */
import { expect, test } from "vitest"
import { fieldsAsCode } from "./noteFields.ts"
import { decodeNote, decodeText, readMarkdownNote } from "./noteText.ts"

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
  expect(note).toEqual({ title: "a", aliases, tags, day: null, body: "Text" })
  // With nothing left over, `rest` is empty and no code block may appear.
  expect(fieldsAsCode(fields)).toBe(rest && `\`\`\`yaml\n${rest}\n\`\`\`\n`)
})

test("a text between two lines is a text", () => {
  const text = "---\nOnce upon a time\n\nNote: it ends.\n---\nAfter"
  expect(readMarkdownNote("a.md", text)).toMatchObject({ fields: [], body: text })
})

test("a title that can't be the name of a file is the one in the text", () => {
  const titleOf = (path: string, text: string) => readMarkdownNote(path, text).title
  // Without its " (2)" the file name equals the export name of "Why?", so the heading wins.
  // "Report" needs no replaced characters, so there the file name stays, number included.
  expect(titleOf("x/Why- (2).md", "# Why?\nSo")).toBe("Why?")
  expect(titleOf("Report (2).md", "# Report\nSo")).toBe("Report (2)")
})

test("notes of old programs are read in their own letters", () => {
  const bytes = (text: string, encoding: BufferEncoding) => Buffer.from(text, encoding)
  expect(decodeNote(bytes("\uFEFFa\r\n中", "utf16le"))).toBe("a\n中")
  expect(decodeNote(bytes("D6D0CEC4", "hex"))).toBe("中文")
  expect(decodeNote(bytes("A4A4A4E5B5A7B04F", "hex"))).toBe("中文筆記")
  // All nine high bytes lie in runs of three or more Cyrillic letters, above the 70 percent that a
  // guess needs.
  expect(decodeNote(bytes("CFF0E8E2E5F22C20ECE8F0", "hex"))).toBe("Привет, мир")
  expect(decodeNote(bytes("82B182EA82CD93FA967B8CEA", "hex"))).toBe("これは日本語")
  expect(decodeNote(bytes("4C92E974E920962080", "hex"))).toBe("L’été – €")
  for (const text of ["café x", "Grüße aus Köln", "Ärger über Öl", "Ça été à Évian, naïf"]) {
    expect(decodeText(bytes(text, "latin1"))).toEqual({ text, isGuessed: true })
  }
  // One damaged letter against three sound ones keeps the text UTF-8.
  expect(decodeNote(Buffer.concat([bytes("中文字 ", "utf8"), bytes("e4", "hex")]))).toBe(
    "中文字 \uFFFD",
  )
})
