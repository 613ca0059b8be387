/*
 * Makes the block for a link in two steps: first from the address alone, then, once details of the
 * page are known, as a copy that includes them. Neither step changes its input or touches a store.
 */
import type { BlockSpec } from "#model/blocks/block.ts"
import { textToContent } from "#model/content/contentText.ts"
import { isHttpUrl } from "#model/links/httpUrl.ts"
import { parseVideoUrl } from "#model/links/videoLinks.ts"
import { type LinkMetadata, parseWebEmbed } from "#model/links/webEmbeds.ts"

export type LinkedKind = "bookmark" | "webembed" | "video"

/** The block that shows a link in this way, without what is known of the page; null when it can't. */
export const linkedBlock = (kind: LinkedKind, src: string): BlockSpec | null => {
  if (kind === "bookmark") return isHttpUrl(src) ? { kind, props: { src }, content: [] } : null
  if (kind === "video") {
    const video = parseVideoUrl(src)
    return video && { kind, props: { src, ...video }, content: [] }
  }
  const page = parseWebEmbed(src)
  return page && { kind, props: { src, site: page.provider }, content: [] }
}

/**
 * A web embed, or a block without metadata, comes back as the same object. For a bookmark the
 * title also replaces the content, leaving it empty when there is no title; a video keeps its
 * content. Metadata is spread last, so it wins over props of the same name.
 */
export const withMetadata = (block: BlockSpec, metadata: LinkMetadata | null): BlockSpec => {
  if (!metadata || block.kind === "webembed") return block
  const content = block.kind === "bookmark" ? textToContent(metadata.title ?? "") : block.content
  return { ...block, props: { ...block.props, ...metadata }, content }
}
