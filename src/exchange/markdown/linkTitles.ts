import type { BlockSpec } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { joinContent, wikiLinkMarkup } from "#model/content/contentText.ts"
import type { InlineContent, InlineNode, WikiLinkNode } from "#model/content/inlineContent.ts"
import { tableText } from "#model/kinds/table.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { withMarks } from "./markRuns.ts"
import { specCells } from "./specParts.ts"

/**
 * Returns the id of the object with a title, and may make the object. If the id is empty or the function
 * throws, the link becomes text. `before` and `after` are the texts around the link.
 */
type ResolveTitle = (title: string, before: string, after: string) => string

const behindName = /[\w$]\(?$/
/** Non-ASCII letters, which no code has. Chinese text also has links directly behind a Latin word. */
const foreignToPrograms = /\P{ASCII}/u
/**
 * The end of a line of code behind the brackets. A semicolon alone is no sign of code: it also stands
 * between names, and behind remarks in brackets.
 */
const statementEnd = /(?:\w\([^()]*\)\s*;|[{}])\s*$/

// Texts that are never titles, whatever stands around them
const letterClass = /^:\w+:$/
const numbers = /^[-+\d.]+(?:[\s,]+[-+\d.]+)+$|^\d{1,2}$/
const quotedWords = /^(["'])[^"']*\1(?:,|$)/
const shortNames = /^[a-z]\w?(?:,\s*[a-z]\w?)+$/
const attributes = /^(?:\w+::\w+|nodiscard|noreturn|maybe_unused|fallthrough|no_unique_address)\b/
const signs = /^[^\p{L}\p{N}\p{Extended_Pictographic}]+$/u
const placeholder = /^(?:\$[a-z_({]|\{\{|<%)/
const address = /^[a-z]+:\/\/\S+$/i
const fileName =
  /\.(?:png|jpe?g|gif|webp|avif|svg|heic|tiff?|bmp|pdf|epub|mp[34]|m4a|wav|ogg|flac|mov|webm|mkv|zip|docx?|xlsx?|pptx?|od[tsp]|csv|canvas)(?:#.*)?$/i

/** Whether a title is the name of a file beside the notes, or of a page in it, as in "deed.pdf#page=2". */
export const isFileName = (title: string): boolean => fileName.test(title)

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
 * Whether double brackets belong to code, to rows of numbers or to a file name, and don't link to a note:
 * `array([[1, 2]])`, `x[[i]]`, `[["a", "b"]]`, `m = [[a, b]]`, `[[nodiscard]] int next();`.
 */
export const areCodeBrackets = (title: string, before = "", after = ""): boolean =>
  (behindName.test(before) && !foreignToPrograms.test(title)) ||
  statementEnd.test(after) ||
  (behindAssignment.test(before) && names.test(title)) ||
  neverTitles.some(pattern => pattern.test(title))

interface TagLookup {
  /** Finds an existing tag for `#word`. No tag is made, since "#" is often meant otherwise. */
  readonly find: (title: string) => string | null | undefined
  /** Finds or makes a tag for `#[[title]]`. May throw. */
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

/** The link's markup as plain text, as it was written. */
const asText = ({ attrs, marks = [] }: WikiLinkNode): InlineNode => {
  const markup = attrs.tag === "bare" ? attrs.title! : wikiLinkMarkup(attrs, () => undefined)
  return withMarks({ type: "text", text: attrs.tag ? `#${markup}` : markup }, marks)
}

/**
 * Gives the links in specs from `pastedMarkdownToBlocks` and other readers the ids of their objects, or turns
 * them back into text. With `titleOf`, a link keeps its written title as a label if the object has another
 * one.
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
    if (!kindHolds(spec.kind, "cells")) {
      return { ...spec, content: resolveContent(spec.content), ...children }
    }
    const cells = specCells(spec).map(row => row.map(resolveContent))
    return { ...spec, content: tableText(cells), props: { ...spec.props, cells }, ...children }
  }
  return specs.map(resolveSpec)
}
