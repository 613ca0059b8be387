/** The text of the only note that is shown when the device's database can't be opened. */
import type { BlockSpec } from "#model/blocks/block.ts"
import { blankSpecs } from "#model/blocks/blockSpecs.ts"
import { textToContent } from "#model/content/contentText.ts"
import type { InlineContent, InlineMark, TextNode } from "#model/content/inlineContent.ts"
import { translate, translateObject } from "#model/i18n/translate.ts"

/**
 * For tests, `stress=1000` in the address gives an outline of 1000 blocks, and `blank` an empty
 * line.
 */
export const memoryContent = (
  query = new URLSearchParams(globalThis.location?.search),
): readonly BlockSpec[] => {
  // A missing parameter gives 0 and text that is no number gives NaN; both fail the test below. A
  // valid count wins over `blank`.
  const count = Number(query.get("stress"))
  if (count > 0) return stressOutline(count)
  return query.has("blank") ? blankSpecs : demoOutline()
}

const linkMark: InlineMark = { type: "link", attrs: { href: "https://example.com/" } }

const marked = (text: string, ...marks: InlineMark[]): TextNode => ({ type: "text", text, marks })

const line = (content: string | InlineContent, ...children: BlockSpec[]): BlockSpec => ({
  content: typeof content === "string" ? textToContent(content) : content,
  children,
})

export const demoOutline = (): BlockSpec[] => {
  // Taken by position: the translated list must hold its four names in this order, and the cast
  // doesn't check that.
  const [bold, italic, code, link] = translateObject("memoryNote.styles") as readonly string[]
  const blank: TextNode = { type: "text", text: " " }
  return [
    line(
      [
        marked("morvi-os", { type: "bold" }),
        { type: "text", text: ` ${translate("memoryNote.state")}` },
      ],
      line(translate("memoryNote.notSaved")),
      line(
        translate("memoryNote.safe"),
        line(translate("memoryNote.reload")),
        line(translate("memoryNote.ifAgain"), line(translate("memoryNote.space"))),
      ),
    ),
    line([
      marked(bold!, { type: "bold" }),
      blank,
      marked(italic!, { type: "italic" }),
      blank,
      marked(code!, { type: "code" }),
      blank,
      marked(link!, linkMark),
    ]),
    {
      ...line(
        translate("memoryNote.folded"),
        line(translate("memoryNote.first")),
        line(translate("memoryNote.second")),
      ),
      collapsed: true,
    },
    line([
      { type: "text", text: translate("memoryNote.long") },
      { type: "hardBreak" },
      { type: "text", text: translate("memoryNote.break") },
    ]),
  ]
}

const words = [
  ..."note idea plan draft list day week link task tree leaf root path page line word".split(" "),
  ..."笔记 想法 计划 今天 明天 任务 标签 目录 段落 链接 复习".split(" "),
]

/**
 * An outline that is the same on every run, with short and long lines, formatted text and five
 * levels.
 */
export const stressOutline = (count: number): BlockSpec[] => {
  // All calls of random() advance this one seed, so adding, removing or reordering a call changes
  // the rest of the outline.
  let seed = 42
  const random = () => {
    // The product stays below 2^53, so it is exact. The first step gives 1083814273, which is
    // about 0.252 after the division.
    seed = (seed * 1664525 + 1013904223) % 4294967296
    return seed / 4294967296
  }
  const outline: BlockSpec[] = []
  /** The last block of each level; each is a child of the one before it. */
  let path: BlockSpec[][] = []
  for (let index = 0; index < count; index++) {
    // Squaring favours short lines within the range of 3 to 42 words. The first value, 0.252,
    // gives 3 + floor(2.54) = 5.
    const length = 3 + Math.floor(random() ** 2 * 40)
    const picked = Array.from({ length }, () => words[Math.floor(random() * words.length)]!)
    const text = `#${index} ${picked.join(random() < 0.5 ? "" : " ")}`
    const style = random()
    const content: TextNode[] =
      style < 0.15
        ? [marked(text.slice(0, 6), { type: "bold" }), { type: "text", text: text.slice(6) }]
        : [{ type: "text", text }]
    if (style >= 0.15 && style < 0.2) content.push(marked(words[0]!, linkMark))

    const step = random()
    // Below 0.3 the block goes under the last one, below 0.75 beside it, and otherwise to a random
    // level that is already open.
    const depth =
      step < 0.3 ? path.length : step < 0.75 ? path.length - 1 : Math.floor(random() * path.length)
    // The first block can ask for -1, which becomes 0. The cap of 4 makes a child of a fifth-level
    // block its sibling instead.
    path = path.slice(0, Math.min(Math.max(depth, 0), 4))
    const children: BlockSpec[] = []
    // With a path of 3 and a depth of 1, only the first level is kept, so the block joins that
    // block's children. At depth 0 it joins the outline itself.
    const siblings = path.at(-1) ?? outline
    siblings.push({ content, children })
    // The same array is already in the outline, so later blocks pushed to it show up there.
    path.push(children)
  }
  return outline
}
