/*
 * Runs one media or embed operation on a tree with a single block and compares the block that
 * results. Each case gives a name, the block before, the operation without its id, and the block
 * after, or null where the harness should report no blocks. Some names read on from the case
 * above, but each case builds its own tree and depends on no other.
 */
import { expect, test } from "vitest"
import { editTestTree } from "../../../harness/editTestTree.ts"
import type { BlockSpec } from "../blocks/block.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import { mediaEmbedOps } from "./mediaEmbedEdits.ts"
import type { TreeOpOf } from "./treeOp.ts"

type Op = TreeOpOf<keyof typeof mediaEmbedOps>
/**
 * Content may be left out here, because the runner fills in an empty list on both sides.
 */
type Expected = Omit<BlockSpec, "content"> & { content?: InlineContent }

/**
 * The time 1m5s is 65 seconds, which is the start expected in the props below.
 */
const video = "https://youtu.be/abcdefghijk?t=1m5s"

const linkTo = (href: string, text = href): InlineContent => [
  { type: "text", text, marks: [{ type: "link", attrs: { href } }] },
]
/**
 * A block without a kind whose whole content is one link. Without a text the link shows its own
 * address.
 */
const linkSpec = (href: string, text?: string): Expected => ({ content: linkTo(href, text) })
/**
 * The address itself together with what parsing it should yield.
 */
const videoProps = { src: video, provider: "youtube", videoId: "abcdefghijk", start: 65 }
const plain = (text: string): InlineContent => [{ type: "text", text }]

// Several cases pin down limits. A width of 50 is raised to 80, a frame height of 5000 is cut to
// 1600, and a PDF height of 100 is raised to 240. A diagram of 10.4 by 9.6 is stored as 10 by 10,
// and its old text and file ids go when the new ones are empty, while its display width stays. The
// author 7 is dropped for not being a string, and the thumbnail for being empty.
test.each<[string, Expected, object, Expected | null]>([
  [
    "a link becomes a player",
    linkSpec(video, "Talk"),
    { type: "linkDisplay", as: "video" },
    { kind: "video", props: videoProps, content: plain("Talk") },
  ],
  [
    "whose title comes later",
    { kind: "video", props: videoProps },
    { type: "describeLink", src: video, meta: { title: "T", author: 7, thumbnail: "" } },
    { kind: "video", props: { ...videoProps, title: "T" } },
  ],
  [
    "unless it shows something else by then",
    { kind: "video", props: videoProps },
    { type: "describeLink", src: "https://youtu.be/other", meta: { title: "T" } },
    null,
  ],
  [
    "and a link again",
    { kind: "video", props: { ...videoProps, title: "T" } },
    { type: "linkDisplay", as: "link" },
    linkSpec(video, "T"),
  ],
  [
    "a card without a caption shows the title",
    { kind: "bookmark", props: { src: video } },
    { type: "describeLink", src: video, meta: { title: "T" } },
    { kind: "bookmark", props: { src: video, title: "T" }, content: plain("T") },
  ],
  [
    "no player for a page",
    linkSpec("https://example.org"),
    { type: "linkDisplay", as: "video" },
    null,
  ],
  [
    "links in a caption keep their titles",
    {
      kind: "bookmark",
      props: { src: video },
      content: [{ type: "wikiLink", attrs: { id: "o" } }],
    },
    { type: "linkDisplay", as: "link", titles: { o: "Old talks" } },
    linkSpec(video, "Old talks"),
  ],
  [
    "an embedded note",
    linkSpec("https://example.org"),
    { type: "linkToEmbed", objectId: "o" },
    { kind: "embed", content: [{ type: "wikiLink", attrs: { id: "o" } }] },
  ],
  [
    "text with a link in it is no link block",
    { content: [...plain("see "), ...linkTo(video)] },
    { type: "linkToEmbed", objectId: "o" },
    null,
  ],
  [
    "small images stay visible",
    { kind: "image", props: {} },
    { type: "setImageWidth", width: 50 },
    { kind: "image", props: { displayWidth: 80 } },
  ],
  [
    "the natural width",
    { kind: "image", props: { src: "a", displayWidth: 90 } },
    { type: "setImageWidth", width: null },
    { kind: "image", props: { src: "a" } },
  ],
  [
    "a stored width that makes no sense goes",
    { kind: "image", props: { src: "a", displayWidth: "wide" } },
    { type: "setImageWidth", width: null },
    { kind: "image", props: { src: "a" } },
  ],
  [
    "a file without a picture has no width",
    { kind: "file", props: { assetId: "a", name: "x.zip" } },
    { type: "setImageWidth", width: 100 },
    null,
  ],
  [
    "the tallest frame",
    { kind: "webembed", props: {} },
    { type: "setFrameHeight", height: 5000 },
    { kind: "webembed", props: { frameHeight: 1600 } },
  ],
  [
    "no endless frame",
    { kind: "webembed", props: {} },
    { type: "setFrameHeight", height: Number.POSITIVE_INFINITY },
    null,
  ],
  [
    "an open PDF",
    { kind: "file", props: { name: "x.pdf" } },
    { type: "setPdfPreview", open: true, height: 100 },
    { kind: "file", props: { name: "x.pdf", pdfOpen: true, pdfHeight: 240 } },
  ],
  ["a closed PDF stays closed", { kind: "file" }, { type: "setPdfPreview", open: false }, null],
  [
    "the usual PDF height",
    { kind: "file", props: { name: "x.pdf", pdfHeight: 700 } },
    { type: "setPdfPreview", height: null },
    { kind: "file", props: { name: "x.pdf" } },
  ],
  ["an odd number of rows", { kind: "embed" }, { type: "setPreviewRows", rows: 15 }, null],
  [
    "the usual rows",
    { kind: "query", props: { rows: 20 } },
    { type: "setPreviewRows" },
    { kind: "query" },
  ],
  [
    "a card again",
    { kind: "embed", props: { display: "expanded" } },
    { type: "setEmbedDisplay", display: "card" },
    { kind: "embed" },
  ],
  [
    "a query saved as a database",
    { kind: "query", props: { rows: 20, query: { a: 1 } } },
    { type: "queryToEmbed", databaseId: "d" },
    { kind: "embed", props: { rows: 20 }, content: [{ type: "wikiLink", attrs: { id: "d" } }] },
  ],
  [
    "an equal query",
    { kind: "query", props: { query: { a: 1, b: 2 } } },
    { type: "setQuery", query: { b: 2, a: 1, c: undefined } },
    null,
  ],
  [
    "a drawing without text and images",
    { kind: "diagram", props: { text: "old", fileIds: ["f"], displayWidth: 300 } },
    {
      type: "setDiagram",
      save: { assetId: "s", previewId: "p", width: 10.4, height: 9.6, fileIds: [], text: "" },
    },
    {
      kind: "diagram",
      props: { displayWidth: 300, assetId: "s", previewId: "p", width: 10, height: 10 },
    },
  ],
])("%s", (_name, before, op, after) => {
  // The case is spread last, so its content wins over the empty default.
  const spec = { id: "x", content: [], ...before }
  // The cast is needed because the table types the operation only as an object, so a misspelled
  // member in a case is not caught by the compiler.
  const { blocks } = editTestTree(mediaEmbedOps, [spec], { id: "x", ...op } as Op)
  // A null expectation passes through `&&` unchanged instead of becoming a list. toEqual ignores
  // members that are undefined, so a block edited to have no kind or props still matches a case
  // that leaves them out.
  expect(blocks).toEqual(after && [{ id: "x", content: [], ...after }])
})
