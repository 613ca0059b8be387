import { expect, test } from "vitest"
import { contentPlainText } from "#model/content/contentText.ts"
import { type HtmlLinks, htmlToBlocks } from "./htmlBlocks.ts"

const links: HtmlLinks = {
  picture: src => ({ src }),
  toNote: () => null,
  embedded: () => null,
  missing: () => {},
}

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

test("a comment stays readable as pale text, and a mark for a program doesn't", () => {
  const [comment, ...others] = htmlToBlocks("<!-- ask Eva\nfirst --><!-- toc --><p>Hi</p>", links, {
    bullets: false,
  })
  expect(others).toHaveLength(1)
  expect(comment!.kind).toBeUndefined()
  const marks = [{ type: "textColor", attrs: { color: "gray" } }]
  expect(comment!.content).toEqual([
    { type: "text", text: "<!-- ask Eva", marks },
    { type: "hardBreak", marks },
    { type: "text", text: "first -->", marks },
  ])
})
