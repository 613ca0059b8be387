import { contentRefs } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { Row } from "../store/buckets.ts"

interface ContentLinks {
  /** Ids of linked objects, each once. */
  readonly objects: readonly string[]
  /** Ids of referenced blocks, each once. */
  readonly blocks: readonly string[]
}

const none: ContentLinks = { objects: [], blocks: [] }

const isLink = (node: unknown): boolean =>
  isRecord(node) &&
  (node.type === "wikiLink" || node.type === "blockRef") &&
  isRecord(node.attrs) &&
  typeof node.attrs.id === "string" &&
  node.attrs.id !== ""

/** Most blocks link to nothing, which shows without parsing them. */
export const mayHoldLinks = (content: Row[string] | undefined): content is string =>
  typeof content === "string" && /"(?:wikiLink|blockRef)"/.test(content)

/** What a block's stored content links to. */
export const linksOf = (content: Row[string] | undefined): ContentLinks => {
  if (!mayHoldLinks(content)) return none
  const nodes: unknown = JSON.parse(content)
  return Array.isArray(nodes) ? contentRefs(nodes.filter(isLink) as InlineContent) : none
}

/**
 * The value with the ids of its object links changed. It finds links at any depth, so that the cells
 * of a table change with the content that repeats them.
 */
export const mapObjectLinks = (value: unknown, change: (id: string) => string): unknown => {
  if (Array.isArray(value)) return value.map(item => mapObjectLinks(item, change))
  if (!isRecord(value)) return value
  if (value.type === "wikiLink" && isLink(value)) {
    const attrs = value.attrs as { readonly id: string }
    return { ...value, attrs: { ...attrs, id: change(attrs.id) } }
  }
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, mapObjectLinks(member, change)]),
  )
}
