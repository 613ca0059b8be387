// @vitest-environment happy-dom
import { expect, test } from "vitest"
import { resolveLinkTitles } from "#exchange/markdown/linkTitles.ts"
import { blocksToMarkdown } from "#exchange/markdown/markdownBlockWriter.ts"
import { markdownToInline } from "#exchange/markdown/markdownInlineReader.ts"
import { inlineToMarkdown, type MarkdownOptions } from "#exchange/markdown/markdownInlineWriter.ts"
import { withMarks, withoutMarks } from "#exchange/markdown/markRuns.ts"
import { pastedMarkdownToBlocks } from "#exchange/markdown/pastedMarkdown.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { kindCaps } from "#model/blocks/blockKinds.ts"
import { joinContent, linesToContent, textToContent } from "#model/content/contentText.ts"
import type { InlineContent, InlineMark, InlineNode } from "#model/content/inlineContent.ts"
import { tableText } from "#model/kinds/table.ts"
import { fakeClipboard } from "../../../harness/fakeClipboard.ts"
import { createRandom } from "../../../harness/random.ts"
import { htmlFragmentToContent } from "../foreign/foreignTables.ts"
import { parseClipboardHtml, pastedHtmlToBlocks } from "../foreign/pastedHtml.ts"
import { blockStyles } from "../menus/blockStyles.ts"
import { readClipboardBlocks, writeBlocksToClipboard } from "./blockClipboard.ts"
import { blocksToHtml, inlineToHtml } from "./htmlWriter.ts"
import { contentToEditorDoc, editorDocToContent, editorSchema } from "./schema.ts"

/**
 * Shared by all the generators below, which read it at the time of the call. `forSeeds` replaces
 * it before each check, so nothing random may be made outside of a check if a seed is to give the
 * same content again.
 */
let random = createRandom(0)
const below = (limit: number): number => random.below(limit)
const chance = (share: number): boolean => random.next() < share
const pick = <Item>(items: readonly Item[]): Item => random.pick(items)
/**
 * The list can be empty, and the + 1 lets `most` itself come up as a length.
 */
const some = <Item>(most: number, make: () => Item): Item[] =>
  Array.from({ length: below(most + 1) }, make)

/** All signs that Markdown escapes. Others in a text, such as "==", are read as markup. */
const words = [
  "a",
  "中文",
  "b c",
  "*",
  "a*b**",
  "`",
  "x``",
  "~~",
  "\\",
  "c\\",
  "\\*",
  "|",
  "a\\|b",
  "<i>",
  "&amp;",
  "$\\sqrt{a} * \\{b\\}$",
  "$a \\\\ b$",
]
/**
 * The marks that the Markdown tests use. The address holds brackets, an underscore, asterisks and
 * an ampersand, which a writer could confuse with markup.
 */
const marks: readonly InlineMark[] = [
  { type: "bold" },
  { type: "italic" },
  { type: "strike" },
  { type: "code" },
  { type: "link", attrs: { href: "https://e.com/(a)_b?c=*d*&e=f" } },
  { type: "highlight" },
]
/**
 * Underline and text colour are tried only on the way through HTML, the clipboard and the editor,
 * not through Markdown.
 */
const allMarks: readonly InlineMark[] = [
  ...marks,
  { type: "underline" },
  { type: "textColor", attrs: { color: "blue" } },
]
/**
 * The clipboard and the editor must also keep the colour of a highlight, so here it gets one.
 */
const storedMarks = allMarks.map(
  (mark): InlineMark =>
    mark.type === "highlight" ? { ...mark, attrs: { color: "#fef08a" } } : mark,
)

/**
 * The titles must differ from each other, because `idOf` finds the id by the title alone. The
 * second one is made of signs that have a meaning in Markdown or in a wiki link.
 */
const titles = new Map([
  ["id-note", "A note"],
  ["id-odd", "a]|b\\*c**"],
  ["id-tag", "标签/下级"],
  ["id-spaced", "two words"],
])
const options: MarkdownOptions = {
  // The assertion holds because `someChip` takes its ids from the same map.
  objectTitle: id => titles.get(id)!,
  // Two of the four objects are written as tags, one with a slash and one with a space in its
  // title.
  isTag: id => id === "id-tag" || id === "id-spaced",
}
/**
 * The reverse of `objectTitle`: "A note" gives "id-note". A title that came back changed finds no
 * entry and throws, which fails the test at once.
 */
const idOf = (title: string): string => [...titles].find(([, name]) => name === title)![0]

/**
 * Keeps each mark with a chance of one in four, in the order of the given list and without
 * repeats.
 */
const someMarks = (from: readonly InlineMark[]): readonly InlineMark[] =>
  from.filter(() => chance(0.25))

/**
 * Only "id-note" gets a label, in about half of the cases, with the signs that separate and close
 * a wiki link. Marks of the types link, code and textColor are taken off, so these tests say
 * nothing about chips that carry them.
 */
const someChip = (own: readonly InlineMark[]): InlineNode => {
  const id = pick([...titles.keys()])
  const label = id === "id-note" && chance(0.5) ? { label: "its | label]" } : {}
  const chipMarks = own.filter(({ type }) => !/^(link|code|textColor)$/.test(type))
  return withMarks({ type: "wikiLink", attrs: { id, ...label } }, chipMarks)
}

const someNode = (from: readonly InlineMark[]): InlineNode => {
  const own = someMarks(from)
  if (chance(0.2)) return someChip(own)
  const isLinked = own.some(({ type }) => type === "link")
  const isCode = own.some(({ type }) => type === "code")
  // A linked text outside of code is sometimes "[1]", which puts brackets inside the brackets of a
  // Markdown link.
  const text = isLinked && !isCode && chance(0.3) ? "[1]" : pick(words)
  return withMarks({ type: "text", text }, own)
}

const someContent = (from: readonly InlineMark[] = marks): InlineContent =>
  joinContent(some(6, () => someNode(from)))

/**
 * Never returns 0, which is fine as long as a node has no two marks of one type. `someMarks` sees
 * to that, since the lists it draws from name each type once.
 */
const byType = (a: InlineMark, b: InlineMark): number => (a.type < b.type ? -1 : 1)

/** The order of marks has no meaning. */
const sorted = (content: InlineContent): InlineContent =>
  joinContent(
    content.map(node => (node.marks ? { ...node, marks: node.marks.toSorted(byType) } : node)),
  )

/**
 * Both ways to look up a tag lead to the known ids, so no tag is created, and a tag read with a
 * wrong name throws.
 */
const tags = { find: idOf, ensure: idOf }

/**
 * Runs the check for the seeds 1 to `last`. Each seed starts its own sequence, so a failing case
 * doesn't depend on the seeds before it.
 */
const forSeeds = (last: number, check: () => void): void => {
  for (let seed = 1; seed <= last; seed++) {
    random = createRandom(seed)
    check()
  }
}

test("a paragraph comes back from Markdown", () => {
  forSeeds(3000, () => {
    const content = someContent()
    const written = inlineToMarkdown(content, "", options)
    // Markdown holds the titles of linked objects instead of their ids. The text is therefore
    // wrapped as the content of one block, which `resolveLinkTitles` below turns back into links
    // with ids.
    const read = [{ content: markdownToInline(written, [], { tags: true }) }]
    // The second argument of `expect` is the message of a failure, so the written Markdown is
    // shown beside the difference.
    expect(sorted(resolveLinkTitles(read, idOf, undefined, tags)[0]!.content), written).toEqual(
      sorted(content),
    )
  })
})

const emptyLine = (): BlockSpec => ({ content: [] })

const someTable = (from: readonly InlineMark[], isWritten: boolean): BlockSpec => {
  // Three rows of two cells. `cells[2][1]` lies in both the last row and the last column, so a
  // text there keeps the whole table from being cut.
  const cells = [0, 1, 2].map(() => [0, 1].map(() => someContent(from)))
  // Empty rows and columns at the end of a pasted table are cut off.
  if (!isWritten) cells[2]![1] = textToContent("end")
  // Alignment is part of the table only in the Markdown test: none for the first column, centred
  // for the second.
  const align = isWritten ? { align: [null, "center"] } : {}
  // The content is derived from the cells and compared as well, so it must be computed after the
  // last cell is set.
  return { kind: "table", content: tableText(cells), props: { cells, ...align } }
}

/**
 * The samples hold what could end a code block too early or be taken for markup: an empty line,
 * fences of three and four backticks, and the brackets of a wiki link.
 */
const someCode = (props: BlockSpec["props"]): BlockSpec => ({
  kind: "code",
  content: textToContent(pick(["a\n\n  b", "```js\n*x*\n```", "````\n```", "[[x]]"])),
  ...(props && { props }),
})

/**
 * Makes up to four blocks on a level and at most four levels, since blocks of level 4 get no
 * children.
 */
const someOutline = (make: () => BlockSpec, level = 1): BlockSpec[] =>
  some(4, () => {
    const children = level < 4 && chance(0.4) ? someOutline(make, level + 1) : []
    // The key is left out when there are no children, because an empty list and no list would
    // count as different in the comparison.
    return children.length ? { ...make(), children } : make()
  })

/**
 * Applies `sorted` to the contents, the table cells and all nested blocks. The other properties
 * are compared as they are.
 */
const sortedSpecs = (specs: readonly BlockSpec[]): BlockSpec[] =>
  specs.map(({ content, children, ...spec }) => {
    const cells = spec.props?.cells as InlineContent[][] | undefined
    return {
      ...spec,
      content: sorted(content),
      ...(cells && { props: { ...spec.props, cells: cells.map(row => row.map(sorted)) } }),
      ...(children && { children: sortedSpecs(children) }),
    }
  })

test("an outline comes back from Markdown", () => {
  // Takes the kinds with a Markdown prefix from the menu itself, so a new one is covered here
  // without a change.
  const styles = blockStyles.flatMap(({ kind }) => (kindCaps(kind).markdownPrefix ? kind! : []))
  const kinds = ["h1", "done", "numbered", "callout", ...styles]
  const makers: readonly (() => BlockSpec)[] = [
    emptyLine,
    () => ({ content: [], kind: "divider" }),
    () => someTable(marks, true),
    () => someCode({ lang: pick(["text", "rust"]) }),
    () => ({ kind: "image", content: textToContent("a b"), props: { assetId: "0f".repeat(32) } }),
    () => ({ content: joinContent(textToContent("a"), linesToContent("b\nc"), someContent()) }),
    () => ({ content: someContent() }),
    () => ({ content: someContent(), kind: pick(kinds) }),
  ]
  forSeeds(600, () => {
    // The maker is picked anew for every block, so one outline mixes the kinds.
    const specs = someOutline(() => pick(makers)())
    const written = blocksToMarkdown(specs, options)
    const read = resolveLinkTitles(
      pastedMarkdownToBlocks(written, { tags: true }),
      idOf,
      undefined,
      tags,
    )
    expect(sortedSpecs(read), written).toEqual(sortedSpecs(specs))
  })
})

test("a paragraph and an outline come back from HTML", () => {
  const kinds = ["h2", "h3", "h4", "quote"]
  // The letters at both ends keep the content from being empty and from starting or ending with a
  // chip or a marked text.
  const content = () => {
    const nodes = joinContent(textToContent("a"), someContent(allMarks), textToContent("z"))
    // Inline code has no colours.
    return nodes.map(node =>
      node.marks?.some(({ type }) => type === "code") ? withoutMarks(node, "textColor") : node,
    )
  }
  const linked = { content: markdownToInline("[a](https://e.com/)") }
  const highlight = { type: "highlight", attrs: { color: null } } as const
  // Gives all highlights the same form without a colour, on both sides of the comparison. The
  // generated ones have no attributes, while the schema reads them with a colour of null.
  const plain = (nodes: InlineContent): InlineContent =>
    sorted(
      nodes.map(node => ({
        ...node,
        ...(node.marks && {
          marks: node.marks.map(mark => (mark.type === "highlight" ? highlight : mark)),
        }),
      })),
    )
  const makers: readonly (() => BlockSpec)[] = [
    () => ({ content: [], kind: "divider" }),
    () => someCode(undefined),
    () => ({ content: content() }),
    () => ({ content: content(), kind: pick(kinds) }),
  ]
  forSeeds(400, () => {
    const written = content()
    const html = inlineToHtml(written, options)
    const read = htmlFragmentToContent(parseClipboardHtml(html, "")!, editorSchema)
    expect(plain(read), html).toEqual(plain(written))

    const specs = [linked, ...someOutline(() => pick(makers)())]
    const outline = blocksToHtml(specs, options)
    // Brings the highlights back to the form of the generated ones. The replacement works on the
    // JSON text, so it matches only marks whose `type` comes before `attrs` and whose single
    // attribute is a colour of null.
    const readSpecs = JSON.parse(
      JSON.stringify(pastedHtmlToBlocks(outline, "", editorSchema)).replaceAll(
        JSON.stringify(highlight),
        '{"type":"highlight"}',
      ),
    )
    expect(sortedSpecs(readSpecs), outline).toEqual(sortedSpecs(specs))
  })
})

test("the clipboard of this application and the editor keep everything as it is", () => {
  // The title is an attribute that the schema doesn't know by itself. It must survive the editor
  // through the `extra` attribute of a link.
  const extra: InlineMark = { type: "link", attrs: { href: "https://e.com/", title: "kept" } }
  const makers: readonly (() => BlockSpec)[] = [
    () => someTable(storedMarks, false),
    () => someCode({ lang: "rust" }),
    () => ({ content: [{ type: "text", text: "a", marks: [extra] }], kind: "todo" }),
    () => ({ content: someContent(storedMarks), collapsed: true }),
    () => ({ content: [], kind: "bookmark", props: { src: "https://e.com/", title: "T" } }),
  ]
  forSeeds(300, () => {
    // The first block makes sure that there is something to copy even if the outline is empty, and
    // that an id is kept.
    const specs = [{ content: textToContent("a"), id: "x" }, ...someOutline(() => pick(makers)())]
    const clipboard = fakeClipboard()
    writeBlocksToClipboard(clipboard, specs, options, "token")
    const read = readClipboardBlocks(clipboard, { cut: true })
    // Compared without sorting: the clipboard must keep even the order of marks. The token given
    // to the writer comes back as `cut`.
    expect(read).toEqual({ specs, native: true, cut: "token" })

    // Runs all makers but uses only the third, the link with a title. The number 2 must change if
    // a maker is added or removed before it.
    const [{ content }] = makers.map(make => make()).slice(2) as [BlockSpec]
    for (const nodes of [content, someContent(storedMarks)]) {
      const doc = editorSchema.nodeFromJSON(contentToEditorDoc(nodes, "todo"))
      // Throws if the content or the marks break the schema, which `nodeFromJSON` alone doesn't
      // check fully.
      doc.check()
      const edited = editorDocToContent(doc.toJSON())
      // Sorted, because ProseMirror puts the marks of a node into the order of the schema.
      expect(sorted(edited)).toEqual(sorted(joinContent(nodes)))
    }
  })
})
