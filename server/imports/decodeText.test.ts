/*
 * Gives raw bytes to the decoder and compares the text, both for whole notes in older encodings
 * and for the line between a foreign encoding and damaged UTF-8.
 */
import { expect, test } from "vitest"
import { decodeNote, decodeText } from "./decodeText.ts"

// The first row starts with the UTF-16 mark FF FE, and its CR LF comes out as one line feed.
test.each([
  ["FFFE61000D000A002D4E", "a\n中"],
  ["D6D0CEC4", "中文"],
  ["A4A4A4E5B5A7B04F", "中文筆記"],
  ["CFF0E8E2E5F22C20ECE8F0", "Привет, мир"],
  ["EBD5D0C9D4D820CDCFCCCFCBCF", "Купить молоко"],
  ["82B182EA82CD93FA967B8CEA", "これは日本語"],
  ["BAA3C6FCA4CFB3A4A4D8B9D4A4ADA4DEA4B7A4BF", "今日は海へ行きました"],
  ["BFC0B4C3C0BA20C4A3B1B8BFCD", "오늘은 친구와"],
  ["D3DEECE5F1E120F0DEE3E1ECE520F3F4E720E8DCEBE1F3F3E1", "Σήμερα πήγαμε στη θάλασσα"],
  ["53706F746B616E69652077209C726F64EA", "Spotkanie w środę"],
  ["536368F97A6B613A206B6F75706974206D6CE96B6F2061206DE1736C6F", "Schůzka: koupit mléko a máslo"],
  ["4C92E974E920962080", "L’été – €"],
])("a note of an old program is read in its own letters: %s", (bytes, text) => {
  expect(decodeNote(Buffer.from(bytes, "hex"))).toBe(text)
})

test("a guess is told, and a few damaged letters don't make a text another one", () => {
  for (const text of ["café x", "Grüße aus Köln", "Ärger über Öl", "Ça été à Évian, naïf"]) {
    expect(decodeText(Buffer.from(text, "latin1"))).toEqual({ text, isGuessed: true })
  }
  // The lone E4 becomes one U+FFFD against three sound letters beyond ASCII, so the text stays
  // UTF-8.
  const damaged = Buffer.concat([Buffer.from("中文字 "), Buffer.from("e4", "hex")])
  expect(decodeText(damaged)).toEqual({ text: "中文字 \uFFFD", isGuessed: false })
})
