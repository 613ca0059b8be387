import type { WikiLinkAttrs } from "./inlineContent.ts"

/** What the writers of Markdown and HTML have to know about the things that a content names. */
export interface MarkdownOptions {
  /** The title to write for a linked object. */
  readonly objectTitle: (objectId: string) => string
  /** Written for a link to an object instead of its title. */
  readonly objectLink?: (attrs: WikiLinkAttrs) => string
  /** Links to tags are written as tags. */
  readonly isTag?: (objectId: string) => boolean
  /** Written for a block reference instead of its id. */
  readonly blockRef?: (blockId: string) => string
  /** The name of an uploaded file beside the text; its id, unless told otherwise. */
  readonly fileName?: (assetId: string) => string
  /** Written as the address of every uploaded image, where the files don't come along. */
  readonly localImage?: string
  readonly localFile?: string
  /** The word for "diagram": drawings are then written as the text that they hold. */
  readonly diagram?: string
}

export const plainMarkdown: MarkdownOptions = { objectTitle: id => id }
