import type { Block } from "../blocks/block.ts"
import { isLinkDisplayKind } from "../blocks/blockKinds.ts"
import type { InlineContent, InlineMark } from "../content/inlineContent.ts"
import { parseArticleUrl } from "./articles.ts"
import { parseVideoUrl } from "./videoLinks.ts"
import { parseWebEmbed, tweetUrl } from "./webEmbeds.ts"

/** The forms in which the address of a block can be shown. */
export type LinkDisplay = "link" | "zevrin" | "video" | "tweet" | "webembed" | "bookmark"

/** The address that a whole block is about. */
export interface LinkSource {
  readonly src: string
  /** The caption. */
  readonly content: InlineContent
  readonly current: LinkDisplay
}

/** The forms in which a link can be shown, in the order of the menu. */
export const linkDisplayOptions = (url: string): LinkDisplay[] => {
  const fits: [LinkDisplay, unknown][] = [
    ["link", true],
    ["zevrin", parseArticleUrl(url)],
    ["video", parseVideoUrl(url)],
    ["tweet", tweetUrl(url)],
    ["webembed", parseWebEmbed(url)],
    ["bookmark", true],
  ]
  return fits.filter(([, fit]) => fit).map(([display]) => display)
}

type LinkMark = Extract<InlineMark, { type: "link" }>

/** The link that a block shows. Null if the block has anything else in it. */
export const linkBlockSource = (block: Block | null | undefined): LinkSource | null => {
  if (!block) return null
  if (isLinkDisplayKind(block.kind)) {
    const src = block.props?.src
    const current = block.kind as LinkDisplay
    return typeof src === "string" && src ? { src, content: block.content, current } : null
  }
  if (block.kind) return null
  const written = block.content.filter(
    node => node.type !== "hardBreak" && (node.type !== "text" || node.text.trim()),
  )
  const [node] = written
  if (written.length !== 1 || node?.type !== "text") return null
  const isLink = (mark: InlineMark): mark is LinkMark => mark.type === "link"
  const src = node.marks?.find(isLink)?.attrs.href
  if (!src) return null
  const text = node.text.trim()
  const marks = node.marks!.filter(mark => !isLink(mark))
  const caption = { type: "text", text, ...(marks.length && { marks }) } as const
  return { src, content: text === src ? [] : [caption], current: "link" }
}
