/** Exported Markdown as the parser of another program reads it. */
import { expect, test } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { kindCaps } from "#model/blocks/blockKinds.ts"
import { contentPlainText, linesToContent } from "#model/content/contentText.ts"
import { linesElsewhere } from "../../../harness/otherMarkdown.ts"
import { createRandom } from "../../../harness/random.ts"
import { resolveLinkTitles } from "./linkTitles.ts"
import { blocksToMarkdown } from "./markdownBlockWriter.ts"
import { inlineToMarkdown } from "./markdownInlineWriter.ts"
import { pastedMarkdownToBlocks } from "./pastedMarkdown.ts"

/** The lines of blocks in the form that `linesElsewhere` gives. */
const linesOf = (specs: readonly BlockSpec[], indent = ""): string[] => {
  let number = 0
  return specs.flatMap(({ kind, content, children = [] }) => {
    number = kind === "numbered" ? number + 1 : 0
    // Blanks around a line break and further breaks after it fall together, so "a \n\n b" becomes
    // "a⏎b" and a block stays one line.
    const text = contentPlainText(content)
      .trim()
      .replace(/[^\S\n]*\n\s*/g, "⏎")
    const mark = kind === "quote" && !text ? "" : (kindCaps(kind).markdownPrefix ?? "")
    const line = `${indent}${number ? `${number}.` : "-"} ${mark}${text}`.trimEnd()
    return [line, ...linesOf(children, `${indent}  `)]
  })
}

test("emphasis beside punctuation is one in other programs, too", () => {
  const bold = (text: string) => ({ type: "text", text, marks: [{ type: "bold" }] }) as const
  const marks = [{ type: "bold" }, { type: "italic" }] as const
  const both = (text: string) => ({ type: "text", text, marks }) as const
  const text = (value: string) => ({ type: "text", text: value }) as const
  // In CommonMark, a `**` right after punctuation can't close before a letter. So the colon of
  // "注意：" moves out of the bold before "请看", but stays inside when a blank follows. The "!"
  // between letters leaves nothing to be bold.
  const cases = [
    [[bold("注意："), text("请看")], "**注意**：请看"],
    [[text("他说"), bold("“好。”"), text("就走")], "他说“**好**。”就走"],
    [[bold("注意："), text(" 请看")], "**注意：** 请看"],
    [[text("a"), bold("!"), text("b")], "a!b"],
    [[bold("one "), both("two"), bold(", three")], "**one *two*, three**"],
  ] as const
  for (const [content, expected] of cases) {
    const written = inlineToMarkdown(content, "", { objectTitle: id => id, isFile: true })
    expect([written, linesElsewhere(written)]).toEqual([expected, [expected]])
  }
})

/**
 * Pieces that mean something at the start of a line, in pairs or when joined. The last two stand
 * apart because `split` would cut them at their blanks.
 */
const pieces = [
  ..."# #a 1. 1986. 2) - + * > --- === ___ = | [x] [!NOTE] [a]: _b_ __b__ a_b == ==a== <b> </b> <!-- &amp; &".split(
    " ",
  ),
  ..."~~~ ``` ` \\ \\* [[a]] [a](b) [a](https://e.com/) [a][b] *a* **b** a|b |--| :-: 中文 C:\\_x a\\_b \\d\\.\\d <https://e.com/>".split(
    " ",
  ),
  "[ ] ",
  "    ",
]

test("an outline is the same one in other programs, and comes back", () => {
  for (let seed = 1; seed <= 1500; seed++) {
    const random = createRandom(seed)
    const text = () =>
      Array.from({ length: random.below(4) }, () => random.pick(pieces)).join(
        random.pick([" ", ""]),
      )
    const outline = (level: number): BlockSpec[] =>
      Array.from({ length: 1 + random.below(3) }, () => {
        const kind = random.pick([
          undefined,
          "numbered",
          "numbered",
          "todo",
          "quote",
          "h2",
        ] as const)
        // A heading ends with its line, so it gets no break. The "a" keeps both lines from being
        // empty or beginning with markup.
        const lines = random.next() < 0.2 && kind !== "h2" ? `a${text()}\na${text()}` : text()
        // Outlines end at the fourth level, as only levels 1 to 3 get children.
        const children = level < 4 && random.next() < 0.5 ? outline(level + 1) : []
        return {
          content: linesToContent(lines.trim()),
          ...(kind && { kind }),
          ...(children.length && { children }),
        }
      })
    const specs = outline(1)
    const written = blocksToMarkdown(specs, { objectTitle: id => id, isFile: true })
    expect(linesElsewhere(written), written).toEqual(linesOf(specs))
    // Without `bullets`, a "-" item comes back with no kind, as the outline had it.
    const read = resolveLinkTitles(pastedMarkdownToBlocks(written, { tags: true }), () => "")
    expect(linesOf(read), written).toEqual(linesOf(specs))
  }
})
