/*
 * Tests how blocks travel through a fake clipboard and what the Markdown and HTML writers give to
 * other programs. The application's own flavor is read before the plain text, which takes over
 * when the payload is of no use. Later tests start from plain text or call the writers directly,
 * without a clipboard. Cut tokens and reference blocks are state outside the clipboard, so the
 * tests issue or set them before they write.
 */
import { expect, test } from "vitest"
import { resolveLinkTitles } from "#exchange/markdown/linkTitles.ts"
import {
  blocksToMarkdownDocument,
  blocksToMarkdownSections,
} from "#exchange/markdown/markdownBlockWriter.ts"
import { plainMarkdown } from "#exchange/markdown/markdownInlineWriter.ts"
import { pastedMarkdownToBlocks } from "#exchange/markdown/pastedMarkdown.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { textToContent } from "#model/content/contentText.ts"
import type { InlineContent, InlineNode } from "#model/content/inlineContent.ts"
import { setRefBlocks } from "#model/store/outlineStore.ts"
import { fakeClipboard } from "../../../harness/fakeClipboard.ts"
import {
  blocksFlavor,
  consumeCutToken,
  issueCutToken,
  readClipboardBlocks,
  writeBlocksToClipboard,
} from "./blockClipboard.ts"
import { blocksToHtmlDocument } from "./htmlWriter.ts"

const text = (value: string): InlineContent => textToContent(value)

/**
 * Puts the payload beside a plain text, so a refused payload shows up as the single block "plain".
 * A string goes in unchanged, which lets a test pass malformed JSON. Other values are serialized
 * first.
 */
const readPayload = (payload: unknown) =>
  readClipboardBlocks(
    fakeClipboard({
      "text/plain": "plain",
      [blocksFlavor]: typeof payload === "string" ? payload : JSON.stringify(payload),
    }),
    { cut: true },
  )

test("foreign blocks are stored only as far as they are sound", () => {
  const plain = { specs: [{ content: text("plain") }], native: false }
  // The only node has an unknown type, so the whole payload is refused. Beside sound nodes, as in
  // the first block below, such a node is dropped alone.
  const refused = { blocks: [{ content: [{ type: "script", text: "a" }] }] }
  const broken = ["", "{", "[]", "null", { blocks: [] }, { blocks: "a" }, { blocks: [1] }, refused]
  for (const payload of broken) {
    expect(readPayload(payload), JSON.stringify(payload)).toEqual(plain)
  }
  // Takes an unknown value, so that a link can carry an address that isn't a string.
  const link = (href: unknown) => [{ type: "link", attrs: { href } }]
  // In the first block, "a" and "b" lose all their marks and therefore join into "ab". Of the two
  // links on "c" the last one stays. The empty text, the text that is an object, the script and
  // the link without attributes go. The last link keeps only its id, because its label is a
  // number. The unknown kind, the props that are a string and the children that aren't an array
  // vanish, but the block stays.
  const blocks = [
    {
      content: [
        { type: "text", text: "a", marks: [...link("javascript:alert(1)"), { type: "blink" }, 1] },
        { type: "text", text: "b", marks: link({}) },
        { type: "text", text: "c", marks: [...link("a"), ...link("b")] },
        { type: "text", text: "" },
        { type: "text", text: { toString: 1 } },
        { type: "script" },
        { type: "wikiLink" },
        { type: "wikiLink", attrs: { id: "x", label: 3, evil: 1 } },
      ],
      kind: "unheard-of",
      props: "none",
      children: { length: 1 },
    },
    { kind: "bookmark", props: { src: "java\nscript:alert(1)", title: {}, displayWidth: 5 } },
    { kind: "table", content: text("c"), props: { cells: [[text("c")], []] } },
    {
      kind: "table",
      props: { cells: [[text("d")]], cellColors: [["url(https://e.com/spy)"]], align: 1 },
    },
    {
      kind: "code",
      content: [{ type: "text", text: "e", marks: link("a") }, { type: "hardBreak" }],
    },
  ]
  // The bookmark keeps only its width, since its address hides a script scheme behind a line break
  // and its title is an object. The table with an empty second row becomes a plain block with its
  // content. The other table takes its content from the cell "d", and its colour becomes null. In
  // code, marks go and a hard break turns into "\n".
  expect(readPayload({ blocks })!.specs).toEqual([
    {
      content: [
        ...text("ab"),
        { type: "text", text: "c", marks: link("b") },
        { type: "wikiLink", attrs: { id: "x" } },
      ],
    },
    { content: [], kind: "bookmark", props: { displayWidth: 5 } },
    { content: text("c") },
    { kind: "table", content: text("d"), props: { cells: [[text("d")]], cellColors: [[null]] } },
    { kind: "code", content: text("e\n") },
  ])
  // Wraps one block 19,999 times as text. Since readPayload passes strings through, the nested
  // value needn't be serialized.
  let deep = '{"content":[]}'
  for (let level = 1; level < 20_000; level++) deep = `{"content":[],"children":[${deep}]}`
  // Counts a block as one plus everything below it, so a lost level would make the sum smaller
  // than 20,000.
  const count = (specs: readonly BlockSpec[]): number =>
    specs.reduce((sum, spec) => sum + 1 + count(spec.children ?? []), 0)
  expect(count(readPayload(`{"blocks":[${deep}]}`)!.specs)).toBe(20_000)
})

test("cut blocks come back as themselves once", () => {
  const clipboard = fakeClipboard()
  // The second token for the same id replaces this one, which is why it is refused at the end
  // without having been used.
  const old = issueCutToken(["a"])
  const token = issueCutToken(["a"])
  const specs: BlockSpec[] = [
    { id: "a", content: text("x"), kind: "h1", children: [{ id: "b", content: [] }] },
  ]
  writeBlocksToClipboard(clipboard, specs, plainMarkdown, token)
  // With the cut option the ids survive at both levels and the token is returned. Reading doesn't
  // use the token up, as it can still be consumed below. The h1 is read as an h2 in either mode.
  expect(readClipboardBlocks(clipboard, { cut: true })).toEqual({
    specs: [{ ...specs[0], kind: "h2" }],
    native: true,
    cut: token,
  })
  // The same clipboard without the option is read as a copy: no ids, not even on the child, and no
  // token.
  expect(readClipboardBlocks(clipboard)).toEqual({
    specs: [{ content: text("x"), kind: "h2", children: [{ content: [] }] }],
    native: true,
  })
  // The order matters: the valid token is accepted the first time and refused the second time.
  expect([old, undefined, token, token].map(consumeCutToken)).toEqual([false, false, true, false])
})

test("a reference is a link to its line for other programs, and itself for this application", () => {
  const clipboard = fakeClipboard()
  const content = { objectId: "n", content: text("Buy <milk>"), kind: undefined, props: undefined }
  // Only "known" is in the store, so only that reference has a text and an address. "far" stands
  // for a block that can't be looked up.
  setRefBlocks(new Map([["known", content]]))
  const reference = (id: string) => ({ type: "blockRef", attrs: { id } }) as const
  const specs = [{ content: [...text("See "), reference("known"), ...text(" "), reference("far")] }]
  writeBlocksToClipboard(clipboard, specs, plainMarkdown)
  // The path is built from the object's id "n" and the block's id "known".
  const address = "http://127.0.0.1:4310/o/n/b/known"
  const plain = clipboard.getData("text/plain")
  expect(plain).toBe(`- See [Buy <milk>](${address}) ((far))`)
  expect(clipboard.getData("text/html")).toContain(`href="${address}">Buy &lt;milk&gt;</a>`)
  // The application's own flavor keeps both references as nodes, even the one without an address.
  expect(readClipboardBlocks(clipboard)!.specs).toEqual(specs)
  // With the plain text alone, the reference comes back as an ordinary link. Index 1 is the node
  // after "See ".
  const back = readClipboardBlocks(fakeClipboard({ "text/plain": plain }))!.specs
  const link = { type: "link", attrs: { href: address } }
  expect(back[0]!.content[1]).toEqual({ type: "text", text: "Buy <milk>", marks: [link] })
})

test("text from a spreadsheet keeps its cells as they are", () => {
  // The line without a tab is still read as Markdown, but the cells keep their stars and brackets.
  // The row of empty cells ends the table, which therefore has one row. The last spec is only
  // checked to exist, because toMatchObject accepts anything for an empty object.
  const read = readClipboardBlocks(fakeClipboard({ "text/plain": "# t\n*a*\t[[b]]\n\t\nc\td\t\n" }))
  expect(read).toMatchObject({
    native: false,
    tabbed: true,
    specs: [
      { kind: "h2" },
      { kind: "table", props: { cells: [[text("*a*"), text("[[b]]")]] } },
      {},
    ],
  })
})

test("a callout with its text on further lines is one block", () => {
  const text = "> [!WARNING]\r\n> Mind the gap\r\n> and the step"
  // The break after the marker line disappears, while the one between the two lines of text
  // becomes a hard break. The "\r" leaves no trace.
  const content = [{ type: "text", text: "Mind the gap" }, { type: "hardBreak" }]
  expect(readClipboardBlocks(fakeClipboard({ "text/plain": text }))?.specs).toEqual([
    {
      kind: "callout",
      props: { callout: "warning" },
      content: [...content, { type: "text", text: "and the step" }],
    },
  ])
})

test("links by title become links to objects, or text again", () => {
  const objects = new Map([
    ["Alias", "note"],
    ["NOTE", "note"],
    ["known", "tag"],
  ])
  // Throws for a title that it doesn't know. The link then has to turn back into the text it was
  // written as.
  const resolve = (title: string): string => {
    const id = objects.get(title)
    if (!id) throw new Error("ambiguous")
    return id
  }
  // Tags are parsed in both modes. Without a lookup nothing can resolve them, so they become text
  // again.
  const resolved = (markdown: string, tags = true) => {
    const specs = pastedMarkdownToBlocks(markdown, { tags: true })
    const lookup = { find: (title: string) => objects.get(title), ensure: () => "new" }
    const [{ content }] = resolveLinkTitles(
      specs,
      resolve,
      () => "Note",
      tags ? lookup : undefined,
    ) as [BlockSpec]
    return content
  }
  const link = (id: string, label?: string): InlineNode => ({
    type: "wikiLink",
    attrs: label ? { id, label } : { id },
  })
  // "NOTE" differs from the title "Note" only in case and gets no label, while "Alias" is kept as
  // one. The escaped bar belongs to the title, and the backslash survives in the restored text. An
  // unknown short tag stays text, but one in brackets is created through ensure.
  const cases: readonly (readonly [string, InlineContent])[] = [
    ["[[NOTE]]", [link("note")]],
    ["[[Alias]]", [link("note", "Alias")]],
    ["[[NOTE|own]]", [link("note", "own")]],
    ["a [[x\\|y|z]] b", text("a [[x\\|y|z]] b")],
    ["#known #other", [link("tag"), ...text(" #other")]],
    ["#[[any thing]]", [link("new")]],
  ]
  for (const [markdown, content] of cases) expect(resolved(markdown), markdown).toEqual(content)
  expect(resolved("#[[any thing]]", false)).toEqual(text("#[[any thing]]"))
})

test("other programs get formulas as TeX", () => {
  // The star inside the formula stays as it is, and those outside are escaped. "$5 and *$6" isn't
  // a formula, so its star is escaped too.
  const line = { content: text("5* or $\\sqrt{a} * \\{b\\}$, $5 and *$6") }
  expect(blocksToMarkdownDocument([line])).toBe("5\\* or $\\sqrt{a} * \\{b\\}$, $5 and \\*$6")
})

test("a note is written as a document or in sections", () => {
  const specs: BlockSpec[] = [
    { content: text("p") },
    { content: text("a"), kind: "bullet" },
    { content: text("b"), kind: "numbered", children: [{ content: text("c"), kind: "numbered" }] },
    { content: text("q"), kind: "quote", children: [{ content: text("r") }] },
    { content: text("h"), kind: "h2", children: [{ content: text("s") }] },
  ]
  // The child of the quote becomes a list item, but the child of the heading is a paragraph. Each
  // level counts its own numbers.
  expect(blocksToMarkdownDocument(specs)).toBe("p\n\n- a\n1. b\n   1. c\n\n> q\n- r\n\n## h\n\ns")
  const numbered = '<li style="list-style-type:none">'
  expect(blocksToHtmlDocument(specs)).toBe(
    `<p>p</p><ul><li>a</li>${numbered}1. b<ul>${numbered}1. c</li></ul></li></ul><blockquote>q</blockquote><ul><li>r</li></ul><h2>h</h2><p>s</p>`,
  )
  // In sections, blocks other than headings are list items, so the quote is written behind a dash.
  expect(blocksToMarkdownSections(specs)).toBe(
    "- p\n- a\n1. b\n   1. c\n- > q\n  - r\n\n## h\n\n- s",
  )
  const file: BlockSpec = { content: [], kind: "file", props: { name: "a[1].pdf", assetId: "x" } }
  const drawing: BlockSpec = { content: text("d"), kind: "diagram", props: { text: "a\n\n b " } }
  const options = { ...plainMarkdown, diagram: "图", localFile: "本地" }
  // The option stands in place of the file's address, and brackets in the name are escaped. The
  // diagram's source is put on one line: the empty line goes, and "a" and "b" are trimmed and
  // joined with a slash.
  expect(blocksToMarkdownSections([file, drawing], options)).toBe(
    "- [a\\[1\\].pdf](本地)\n- d（图：a / b）",
  )
})
