import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"

/** Whether a part of a stored content links to an object or a block. */
export const isLink = (node: unknown): boolean =>
  isRecord(node) &&
  (node.type === "wikiLink" || node.type === "blockRef") &&
  isRecord(node.attrs) &&
  typeof node.attrs.id === "string" &&
  node.attrs.id !== ""

/**
 * Changes the ids of object links in a value. It finds links at any depth, as in the cells of a table,
 * which stand in both the content and the props.
 */
const mapObjectLinks = (value: unknown, change: (id: string) => string): unknown => {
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

const hasObjectLinks = (json: unknown): json is string =>
  typeof json === "string" && json.includes('"wikiLink"')

/** Changes the ids of object links in a stored text, in reading order. */
export const mapStoredLinks = <Json>(json: Json, change: (id: string) => string): Json | string => {
  const value = hasObjectLinks(json) ? parseJsonText(json) : null
  return value === null ? json : JSON.stringify(mapObjectLinks(value, change))
}

/** The most merges that are followed for one text. Nobody makes so many, and a cycle would never end. */
const mostMerges = 1000

/**
 * An earlier text of a line, with those links changed that have followed merged notes in its present text.
 * Otherwise they would pass for somebody's edit. `next` tells into which note another one was merged.
 */
export const linksAsIn = <Json>(
  present: unknown,
  earlier: Json,
  next: (id: string) => string | null | undefined,
): Json | string => {
  if (!hasObjectLinks(earlier) || earlier === present) return earlier
  const there = new Set<string>()
  mapStoredLinks(present, id => {
    there.add(id)
    return id
  })
  let steps = 0
  return mapStoredLinks(earlier, id => {
    let at: string | null | undefined = id
    while (at && !there.has(at) && steps++ < mostMerges) at = next(at)
    return at && there.has(at) ? at : id
  })
}
