import type { BlockSpec } from "#model/blocks/block.ts"
import { joinContent, wikiLinkMarkup } from "#model/content/contentText.ts"
import type { InlineContent, InlineNode, WikiLinkNode } from "#model/content/inlineContent.ts"
import { tableText } from "#model/kinds/table.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { withMarks } from "./markRuns.ts"
import { specCells } from "./specParts.ts"

/**
 * Finds an object by its title or makes one; empty leaves the text as it is, and so does throwing. Gets the
 * text on both sides of the link as well.
 */
type ResolveTitle = (title: string, before: string, after: string) => string

const behindName = /[\w$]\(?$/
/** Chinese texts have no spaces around foreign names, and programs no such words. */
const foreignToPrograms = /\P{ASCII}/u
/** A semicolon also stands between the names of people, and behind what is said of them in brackets. */
const statementEnd = /(?:\w\([^()]*\)\s*;|[{}])\s*$/

// What no note is called, whatever stands around it
const letterClass = /^:\w+:$/
const numbers = /^[-+\d.]+(?:[\s,]+[-+\d.]+)+$|^\d{1,2}$/
const quotedWords = /^(["'])[^"']*\1(?:,|$)/
const shortNames = /^[a-z]\w?(?:,\s*[a-z]\w?)+$/
const attributes = /^(?:\w+::\w+|nodiscard|noreturn|maybe_unused|fallthrough|no_unique_address)\b/
const signs = /^[^\p{L}\p{N}\p{Extended_Pictographic}]+$/u
const placeholder = /^(?:\$[a-z_({]|\{\{|<%)/
const address = /^[a-z]+:\/\/\S+$/i
const fileName =
  /\.(?:png|jpe?g|gif|webp|avif|svg|heic|tiff?|bmp|pdf|epub|mp[34]|m4a|wav|ogg|flac|mov|webm|mkv|zip|docx?|xlsx?|pptx?|od[tsp]|csv|canvas)$/i

/** Such a file lies beside the notes. */
export const namesFile = (title: string): boolean => fileName.test(title)

const neverTitles = [
  letterClass,
  numbers,
  quotedWords,
  shortNames,
  attributes,
  signs,
  placeholder,
  address,
  fileName,
]

const names = /^(?:[a-z_]\w*(?:,\s*[a-z_]\w*)+|[a-z]\d?)$/
const behindAssignment = /(?:=|\breturn)\s*$/

/**
 * Whether the brackets are those of a program, of rows of numbers or of a file, and no note is meant:
 * `array([[1, 2]])`, `x[[i]]`, `[["a", "b"]]`, `m = [[a, b]]`, `[[nodiscard]] int next();`.
 */
export const areCodeBrackets = (title: string, before = "", after = ""): boolean =>
  (behindName.test(before) && !foreignToPrograms.test(title)) ||
  statementEnd.test(after) ||
  (behindAssignment.test(before) && names.test(title)) ||
  neverTitles.some(pattern => pattern.test(title))

interface TagLookup {
  /** Existing tags only: not every word after a "#" is meant as one. */
  readonly find: (title: string) => string | null | undefined
  /** Makes the tag when there is none. May throw. */
  readonly ensure: (title: string) => string | null | undefined
}

const textOfNode = (node: InlineNode | undefined): string =>
  node?.type === "text" ? node.text : ""

const tryResolve = (resolve: () => string | null | undefined): string | null => {
  try {
    return resolve() || null
  } catch {
    return null
  }
}

/** The link as it was written. */
const asText = ({ attrs, marks = [] }: WikiLinkNode): InlineNode => {
  const markup = attrs.tag === "bare" ? attrs.title! : wikiLinkMarkup(attrs, () => undefined)
  return withMarks({ type: "text", text: attrs.tag ? `#${markup}` : markup }, marks)
}

/**
 * Turns the links by title that the readers of foreign text make into links to objects, or back into
 * text. `titleOf` keeps the written title as the label when the object is called differently.
 */
export const resolveLinkTitles = (
  specs: readonly BlockSpec[],
  resolve: ResolveTitle,
  titleOf?: (objectId: string) => string | undefined,
  tags?: TagLookup,
): BlockSpec[] => {
  const resolveNode = (node: InlineNode, at: number, content: InlineContent): InlineNode => {
    if (node.type !== "wikiLink" || node.attrs.id || !node.attrs.title) return node
    const { title, label, tag } = node.attrs
    const id = tryResolve(() => {
      if (!tag) return resolve(title, textOfNode(content[at - 1]), textOfNode(content[at + 1]))
      return tag === "bare" ? tags?.find(title) : tags?.ensure(title)
    })
    if (!id) return asText(node)
    if (tag) return { ...node, attrs: { id } }
    const objectTitle = titleOf?.(id)
    const isRenamed = objectTitle !== undefined && titleKey(objectTitle) !== titleKey(title)
    const shown = label || (isRenamed ? title : "")
    const ownLabel = shown === objectTitle ? "" : shown
    return { ...node, attrs: ownLabel ? { id, label: ownLabel } : { id } }
  }
  const resolveContent = (content: InlineContent): InlineContent =>
    joinContent(content.map(resolveNode))
  const resolveSpec = (spec: BlockSpec): BlockSpec => {
    const children = spec.children && { children: spec.children.map(resolveSpec) }
    if (spec.kind !== "table") {
      return { ...spec, content: resolveContent(spec.content), ...children }
    }
    const cells = specCells(spec).map(row => row.map(resolveContent))
    return { ...spec, content: tableText(cells), props: { ...spec.props, cells }, ...children }
  }
  return specs.map(resolveSpec)
}
