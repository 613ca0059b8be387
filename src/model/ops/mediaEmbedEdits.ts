/*
 * Switches blocks between the ways of showing a link, and changes the settings of images, frames,
 * files, embeds, queries and diagrams. A switch reads the link out of the block, builds the
 * complete new form and writes it in one edit. Most settings follow another path: check the
 * block's kind, bring the value into range, then set it, where undefined removes the member. A
 * handler returns false when it refuses, and a caret position where writing goes on below the
 * block.
 */
import type { Block, BlockProps } from "../blocks/block.ts"
import { isLinkDisplayKind, kindHolds } from "../blocks/blockKinds.ts"
import {
  contentDisplayText,
  contentPlainText,
  isContentEmpty,
  type TitleOf,
  textToContent,
} from "../content/contentText.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import { applyDiagramSave } from "../kinds/diagramScene.ts"
import { previewRowChoices } from "../kinds/embedDisplay.ts"
import { type LinkSource, linkBlockSource } from "../links/linkBlocks.ts"
import { canSetDisplayWidth, clampFrameHeight, minDisplayWidth } from "../links/mediaFiles.ts"
import { parseVideoUrl } from "../links/videoLinks.ts"
import { parseWebEmbed, tweetIdOf } from "../links/webEmbeds.ts"
import { blockOfKind, propsOrNone, propsWith, setProp } from "./blockContent.ts"
import { emptyLineBelow } from "./insertBlocks.ts"
import type { OpHandlers } from "./treeOp.ts"

/**
 * The members a switch replaces together, so a setting of the old form survives only if the new
 * form copies it.
 */
type BlockForm = Pick<Block, "content" | "kind" | "props">

/** The texts that describe a linked page. Other values from the service or the block are dropped. */
const metadataOf = (known: Readonly<Record<string, unknown>>): Record<string, string> => {
  // A title "T" with the author 7 and an empty thumbnail gives only the title. Leaving out empty
  // texts also keeps them from overwriting stored ones when the result is spread over the props.
  const found: Record<string, string> = {}
  for (const name of ["title", "author", "thumbnail"]) {
    const value = known[name]
    if (typeof value === "string" && value) found[name] = value
  }
  return found
}

/** The block as it looks in another form, or null when the address has no such form. */
const linkBlockForm = (
  { src, content }: LinkSource,
  display: string,
  metadata: Record<string, string>,
  titleOf: TitleOf,
): BlockForm | null => {
  if (display === "video") {
    const video = parseVideoUrl(src)
    // A null from the parser is passed on, which makes the caller refuse the switch. Metadata is
    // spread last and wins over a parsed member of the same name.
    return video && { kind: "video", props: { src, ...video, ...metadata }, content }
  }
  if (display === "webembed") {
    const page = parseWebEmbed(src)
    return page && { kind: "webembed", props: { src, site: page.provider }, content }
  }
  if (display === "tweet") {
    const tweetId = tweetIdOf(src)
    return tweetId ? { kind: "tweet", props: { src, tweetId, ...metadata }, content } : null
  }
  const title = metadata.title ?? ""
  if (display === "bookmark") {
    // A caption that only repeats the address counts as none, so the title can take its place.
    const caption = contentPlainText(content) === src ? [] : content
    return {
      kind: "bookmark",
      props: { src, ...metadata },
      content: isContentEmpty(caption) ? textToContent(title) : caption,
    }
  }
  // Any display not handled above ends here as a plain link. Its text is the caption, else the
  // title, else the address. The props go, so a title beside a caption is lost.
  const text = contentDisplayText(content, titleOf) || title || src
  return {
    kind: undefined,
    props: undefined,
    content: [{ type: "text", text, marks: [{ type: "link", attrs: { href: src } }] }],
  }
}

const embedOf = (objectId: string): InlineContent => [{ type: "wikiLink", attrs: { id: objectId } }]

export const mediaEmbedOps: OpHandlers<
  | "imageFromLink"
  | "linkDisplay"
  | "describeLink"
  | "linkToEmbed"
  | "setImageWidth"
  | "setFrameHeight"
  | "setPdfPreview"
  | "setEmbedView"
  | "setEmbedDisplay"
  | "setPreviewRows"
  | "setQuery"
  | "queryToEmbed"
  | "setDiagram"
> = {
  imageFromLink: (tree, { id, src }, context) => {
    const block = tree.blocks.get(id)
    // The text must be exactly the address, since the edit below empties the content and would
    // lose other words.
    if (!block || block.kind || contentPlainText(block.content) !== src) return false
    tree.edit(id, { kind: "image", props: { src }, content: [] }, context.now)
    return emptyLineBelow(tree, id, context)
  },

  linkDisplay: (tree, { id, as, titles = {}, writeOn }, context) => {
    const { now, titleOf } = context
    const block = tree.blocks.get(id)
    const source = linkBlockSource(block)
    // Articles become objects, which no edit of a single tree can make.
    if (!source || as === source.current || as === "zevrin") return false
    // Only the own members of the given titles count, so an id such as "constructor" doesn't find
    // an inherited one. An empty title falls through to the lookup, and then to the id.
    const titleOfLink = (objectId: string) =>
      (Object.hasOwn(titles, objectId) && titles[objectId]) || titleOf(objectId) || objectId
    const form = linkBlockForm(source, as, metadataOf(block?.props ?? {}), titleOfLink)
    if (!form) return false
    tree.edit(id, form, now)
    return writeOn ? emptyLineBelow(tree, id, context) : true
  },

  describeLink: (tree, { id, src, meta }, { now }) => {
    const block = tree.blocks.get(id)
    // A page in a frame shows its title itself.
    const isDescribed = isLinkDisplayKind(block?.kind) && block?.kind !== "webembed"
    // The description can arrive after the block has changed, so it is used only while the block
    // still shows the same address.
    if (!block || !isDescribed || block.props?.src !== src) return false
    const metadata = metadataOf(meta)
    // Only a bookmark without a caption takes the title as its content. Elsewhere the title is
    // kept in the props alone.
    const isUntitled = block.kind === "bookmark" && isContentEmpty(block.content)
    const content = isUntitled ? textToContent(metadata.title ?? "") : block.content
    return tree.edit(id, { content, props: { ...block.props, ...metadata } }, now)
  },

  linkToEmbed: (tree, { id, objectId }, { now }) => {
    if (!objectId || !linkBlockSource(tree.blocks.get(id))) return false
    return tree.edit(id, { kind: "embed", props: undefined, content: embedOf(objectId) }, now)
  },

  setImageWidth: (tree, { id, width }, { now }) => {
    const block = tree.blocks.get(id)
    if (!block || !canSetDisplayWidth(block)) return false
    // Null and numbers that aren't finite both remove the stored width, while a width below the
    // minimum is raised to it.
    const wanted =
      width !== null && Number.isFinite(width)
        ? Math.max(minDisplayWidth, Math.round(width))
        : undefined
    return setProp(tree, block, "displayWidth", wanted, now)
  },

  setFrameHeight: (tree, { id, height }, { now }) => {
    const block = blockOfKind(tree, id, "webembed")
    // Unlike an image width, a height that isn't finite is refused here, and only null removes the
    // stored one.
    if (!block || (height !== null && !Number.isFinite(height))) return false
    const wanted = height === null ? undefined : clampFrameHeight(height)
    return setProp(tree, block, "frameHeight", wanted, now)
  },

  setPdfPreview: (tree, { id, open, height }, { now }) => {
    const block = blockOfKind(tree, id, "file")
    if (!block) return false
    let props: BlockProps = block.props ?? {}
    // A missing member counts as closed, so closing a preview that was never opened writes
    // nothing. Closing an open one stores false.
    if (open !== undefined && open !== (props.pdfOpen === true)) {
      props = propsWith(props, "pdfOpen", open)
    }
    // Null removes the height. A missing or infinite one leaves the stored height alone, and the
    // change to `open` still goes through.
    const isHeight = height === null || Number.isFinite(height)
    const wanted = typeof height === "number" ? clampFrameHeight(height) : undefined
    if (isHeight) props = propsWith(props, "pdfHeight", wanted)
    return tree.edit(id, { props: propsOrNone(props) }, now)
  },

  setEmbedView: (tree, { id, viewId }, { now }) => {
    const block = blockOfKind(tree, id, "embed")
    // An id of nothing but spaces is refused, but an accepted one is stored untrimmed.
    if (!block || !viewId?.trim()) return false
    return setProp(tree, block, "viewId", viewId, now)
  },

  setEmbedDisplay: (tree, { id, display }, { now }) => {
    const block = blockOfKind(tree, id, "embed")
    // Only "expanded" is ever stored, and any other display removes the member.
    const stored = display === "expanded" ? display : undefined
    return block !== null && setProp(tree, block, "display", stored, now)
  },

  setPreviewRows: (tree, { id, rows }, { now }) => {
    const block = tree.blocks.get(id)
    // Null and a missing number both mean the usual rows, which are kept as no member at all.
    const wanted = rows ?? undefined
    if (!block || !kindHolds(block.kind, "preview")) return false
    if (wanted !== undefined && !previewRowChoices.includes(wanted)) return false
    return setProp(tree, block, "rows", wanted, now)
  },

  setQuery: (tree, { id, query }, { now }) => {
    const block = blockOfKind(tree, id, "query")
    return block !== null && setProp(tree, block, "query", query, now)
  },

  queryToEmbed: (tree, { id, databaseId }, { now }) => {
    const block = blockOfKind(tree, id, "query")
    if (!block || !databaseId) return false
    const rows = block.props?.rows
    // The number of rows is the only setting that carries over, and the query itself goes. Without
    // rows the embed gets no props.
    const props = rows === undefined ? undefined : { rows }
    return tree.edit(id, { kind: "embed", props, content: embedOf(databaseId) }, now)
  },

  setDiagram: (tree, { id, save }, { now }) => {
    const block = blockOfKind(tree, id, "diagram")
    // The save is applied to the present props, so settings such as the display width can outlast
    // it.
    return block !== null && tree.edit(id, { props: applyDiagramSave(block.props, save) }, now)
  },
}
