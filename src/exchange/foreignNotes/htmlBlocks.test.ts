/*
 * Checks which blocks come out of HTML, and out of Markdown that is turned into HTML first. Each
 * result is written as short strings of a kind and a plain text, so that the expected values stay
 * readable. `read` shows only the blocks at the top, while `readMarkdown` also goes through their
 * children. Both use the same stub for links.
 */
import { expect, test } from "vitest"
import { contentPlainText } from "#model/content/contentText.ts"
import { type HtmlBlock, type HtmlLinks, htmlToBlocks } from "./htmlBlocks.ts"
import { markdownToHtml } from "./noteHtml.ts"

const links: HtmlLinks = {
  // Accepts every address, so a picture that comes out as a word does so because of its address
  // alone.
  picture: src => ({ src }),
  toNote: () => null,
  embedded: () => null,
  missing: () => {},
}

/**
 * A block without a kind is a plain paragraph and is written as "text".
 */
const read = (html: string) =>
  htmlToBlocks(html, links, { bullets: false }).map(
    ({ kind = "text", content }) => `${kind} ${contentPlainText(content)}`,
  )

test.each([
  [
    '<h1>braces <a href="https://a.org"><img alt="NPM" src="https://img.shields.io/npm/v/a.svg"></a></h1>',
    ["h1 braces NPM"],
  ],
  ['<p><img alt="CI" src="https://a.org/ci/badge.svg"> runs</p>', ["text CI runs"]],
  ['<p><img alt="Badger" src="https://a.org/badger.jpg"></p>', ["image Badger"]],
])("badges are words in their line, and photos are pictures: %s", (html, blocks) => {
  expect(read(html)).toEqual(blocks)
})

const readMarkdown = (text: string, bullets = false) => {
  // Puts one hyphen before a line for each level, so "-numbered a" is a child of the block above
  // it.
  const lines = (blocks: readonly HtmlBlock[], indent: string): string[] =>
    blocks.flatMap(({ kind = "text", content, children = [] }) => [
      `${indent}${kind} ${contentPlainText(content)}`,
      ...lines(children, `${indent}-`),
    ])
  return lines(htmlToBlocks(markdownToHtml(text, "markdown"), links, { bullets }), "")
}

test.each([
  [
    "12. May 2026: hearing\n13. May: verdict",
    ["text 12. May 2026: hearing", "text 13. May: verdict"],
  ],
  ["1. a\n2. Mars bars\n24) Dezember", ["numbered a", "numbered Mars bars", "text 24) Dezember"]],
  ["01. 05. 2026 spotkanie", ["text 01. 05. 2026 spotkanie"]],
  ["1. 图片\n2. 회의\n4. d", ["numbered 图片", "numbered 회의", "text 4. d"]],
  ["1. a\n1. b\n\nc\n\n1. d", ["numbered a", "numbered b", "text c", "numbered d"]],
  [
    "- 12. Mai 1766: Brief\n- 1. Offer\n- 1. a\n  2. b\n- c\n  1. d",
    "text 12. Mai 1766: Brief|text 1. Offer|text |-numbered a|-numbered b|text c|-numbered d".split(
      "|",
    ),
  ],
  ["## 1. Offer\n\n## 12. Mai", ["h2 1. Offer", "h2 12. Mai"]],
])(
  "a list shows the numbers that were written, and others stay in the text: %j",
  (text, expected) => {
    expect(readMarkdown(text)).toEqual(expected)
  },
)

test("a callout between the lines of an element has Markdown in it", () => {
  const text =
    "<aside>\n💡 **Tip:** see [[Boat]]\n\n- oars\n\n</aside>\nNext\n\n<aside>\n💡\n\nSail\n</aside>"
  expect(readMarkdown(text, true)).toEqual([
    "callout 💡 Tip: see \uFFFC",
    "-bullet oars",
    "text Next",
    "callout 💡\nSail",
  ])
})

test("comments stay as they are written, and hide nothing below them", () => {
  const text = `- Oars <!-- ask **Eva** -->
<!-- or Bo -->
- Sail

![Boat](a.png)<!-- {"width":300} -->

<!--more-->

%% Rope %%

<div>
<!-- Mast
</div>

<!-- Hull

# Keel`
  expect(readMarkdown(text, true)).toEqual([
    "bullet Oars <!-- ask Eva -->\n<!-- or Bo -->",
    "bullet Sail",
    "image Boat",
    "text %% Rope %%",
    "text <!-- Mast",
    "text <!-- Hull",
    "h1 Keel",
  ])
})

test("calculations, and words with an asterisk or a backtick, keep their signs", () => {
  const names = "Autor*innen/Leser*innen und Freund*innen"
  const lines = [
    "60*40*30 and 3 *4* 5",
    "milk*2, eggs*6",
    "**3*2** is *six*",
    names,
    "Geht`s? Ich hab`s",
  ]
  // Each line is read as a note of its own, as together they would form one paragraph.
  expect(lines.flatMap(line => readMarkdown(line))).toEqual([
    "text 60*40*30 and 3 4 5",
    "text milk*2, eggs*6",
    "text 3*2 is six",
    `text ${names}`,
    "text Geht`s? Ich hab`s",
  ])
})

test("in a document, a date stays an item of its list", () => {
  // The inner list with the number 12 becomes a text, which is then taken as the text of the outer
  // item. With `bullets` it gets the kind of that item, where an outline would leave a plain text.
  expect(readMarkdown("- 12. Mai 1766: Brief\n- b", true)).toEqual([
    "bullet 12. Mai 1766: Brief",
    "bullet b",
  ])
})
