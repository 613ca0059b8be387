/** Anybody can send a text that is built to take long. Readers must need ten times as long for ten times as much. */
import { expect, test } from "vitest"
import { readNumber } from "#model/objects/writtenNumbers.ts"
import { noteBlocks } from "./foreignNotes/noteBlocks.ts"
import { textsOf } from "./foreignNotes/noteFields.ts"
import { readMarkdownNote, readOutlineNote } from "./foreignNotes/noteText.ts"
import { pastedMarkdownToBlocks } from "./markdown/pastedMarkdown.ts"

const none = () => null
const links = {
  ...{
    image: none,
    file: none,
    note: none,
    tag: none,
    block: none,
    marked: none,
    heading: none,
    ownHeading: none,
  },
  titleOf: () => undefined,
  missing: () => {},
}

const readers: Readonly<Record<string, (text: string) => unknown>> = {
  "a note": text => {
    const { body } = readMarkdownNote("a.md", text)
    return noteBlocks(body, links, { bullets: true, markup: "markdown" })
  },
  "a page of an outliner": text => {
    const { body } = readOutlineNote("a.md", text, none)
    return noteBlocks(body, links, { bullets: false, markup: "markdown" })
  },
  "a plain text": text => noteBlocks(text, links, { bullets: true, markup: "plain" }),
  "a pasted text": text => pastedMarkdownToBlocks(text),
  "a field": text => [textsOf([text]), readNumber(text)],
}

/** Repeated without an end, some of them behind the start of a heading or a field. */
const pieces = [
  ...[
    " ",
    "a\n",
    "a: b\n",
    "  - a\n",
    "> ",
    ">1. \n|-|\n",
    "|",
    "|-|\n",
    "|a\n---\n",
    "```\n",
    "$",
    "$a\\",
    "$$a\n",
    "\\[a\n",
    "\\(",
  ],
  ...[
    "``a`",
    "*a ",
    "**a",
    "==a ",
    "[",
    "[[",
    "![[a|",
    "[a](<b",
    "[^a]: b\n",
    "<b>",
    "<b>a",
    "<!--",
  ],
]
const texts: readonly (readonly [start: string, piece: string, end?: string])[] = [
  ...pieces.map(piece => ["", piece] as const),
  ["a", " ", "b"],
  ["# a", " ", "b"],
  ["{", ":"],
  ["", "1", "a"],
  ...[" ", "[", "*"].flatMap(piece => [["# a", piece] as const, ["---\na: ", piece] as const]),
]

/** In milliseconds of the processor, so that other work on the machine doesn't count. */
const timeOf = (work: () => unknown): number => {
  const start = process.cpuUsage()
  work()
  const { user, system } = process.cpuUsage(start)
  return (user + system) / 1000
}

test.each(Object.entries(readers))(
  "%s takes time in proportion to its length",
  (_, read) => {
    const slow = texts.filter(([start, piece, end = ""]) => {
      const time = (length: number) =>
        timeOf(() => read(start + piece.repeat(length / piece.length) + end))
      const isSlow = () => {
        const long = time(50_000)
        return long > 500 && long > 35 * time(5000)
      }
      // The first time also counts what is compiled meanwhile.
      return isSlow() && isSlow() && isSlow()
    })
    expect(slow).toEqual([])
  },
  120_000,
)
