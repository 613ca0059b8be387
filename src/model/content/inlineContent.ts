import { isRecord } from "#shared/lib/isRecord.ts"
import { textToContent } from "./contentText.ts"

/** The rich text of a block: a list of inline nodes, stored as JSON. The editor conforms to it. */
export type InlineContent = readonly InlineNode[]

export type InlineNode = TextNode | HardBreakNode | WikiLinkNode | BlockRefNode

export interface TextNode {
  readonly type: "text"
  /** Never empty. */
  readonly text: string
  readonly marks?: readonly InlineMark[]
}

interface HardBreakNode {
  readonly type: "hardBreak"
  readonly marks?: readonly InlineMark[]
}

export interface WikiLinkNode {
  readonly type: "wikiLink"
  readonly attrs: WikiLinkAttrs
  readonly marks?: readonly InlineMark[]
}

export interface WikiLinkAttrs {
  /** Empty for a link read from foreign text whose object is not known yet; never stored so. */
  readonly id: string
  /** Shown instead of the object's title. */
  readonly label?: string
  /** The written title of an unresolved link. */
  readonly title?: string
  /** How an unresolved tag was written: `#word` or `#[[title]]`. */
  readonly tag?: "bare" | "explicit"
}

interface BlockRefNode {
  readonly type: "blockRef"
  readonly attrs: { readonly id: string }
  readonly marks?: readonly InlineMark[]
}

/** The order of a node's marks carries no meaning. */
export type InlineMark =
  | { readonly type: "bold" | "italic" | "strike" | "underline" | "code" }
  | { readonly type: "link"; readonly attrs: { readonly href: string } & Record<string, unknown> }
  | { readonly type: "highlight"; readonly attrs?: { readonly color?: string | null } }
  | { readonly type: "textColor"; readonly attrs: { readonly color: string } }

export type LinkTarget =
  | { readonly type: "url"; readonly href: string }
  | { readonly type: "object"; readonly id: string }
  | { readonly type: "block"; readonly id: string }

// Stored rich text is repaired as it is read. One bad piece, written by a faulty client or by hand, must
// not take its whole note away: it becomes text, or goes. What is sound stays as it is, and so do nodes
// and marks of types that only a newer version knows.

type Json = Readonly<Record<string, unknown>>

const isOptionalText = (value: unknown): boolean =>
  value === undefined || value === null || typeof value === "string"

const isTyped = (value: unknown): value is Json => isRecord(value) && typeof value.type === "string"

/** What a mark's attributes must be. */
const markRules: Readonly<Record<string, (attrs: Json) => boolean>> = {
  link: ({ href }) => typeof href === "string",
  highlight: ({ color }) => isOptionalText(color),
  textColor: ({ color }) => typeof color === "string",
}

const isSoundMark = (mark: unknown): boolean => {
  if (!isTyped(mark)) return false
  const attrs = mark.attrs ?? {}
  return isRecord(attrs) && (markRules[mark.type as string]?.(attrs) ?? true)
}

const areSoundMarks = (marks: unknown): boolean =>
  marks === undefined ||
  (Array.isArray(marks) &&
    marks.every(
      (mark, index) =>
        // The editor refuses two marks of one type.
        isSoundMark(mark) && marks.findIndex(({ type }) => type === mark.type) === index,
    ))

const hasId = ({ attrs }: Json): boolean => isRecord(attrs) && typeof attrs.id === "string"

/** What a node must hold. */
const nodeRules: Readonly<Record<string, (node: Json) => boolean>> = {
  text: ({ text }) => typeof text === "string",
  wikiLink: node => hasId(node) && isOptionalText((node.attrs as Json).label),
  blockRef: hasId,
}

const isSoundNode = (node: unknown): boolean =>
  isTyped(node) && areSoundMarks(node.marks) && (nodeRules[node.type as string]?.(node) ?? true)

const plainText = (value: unknown): string =>
  typeof value === "string" || typeof value === "number" ? String(value) : ""

/** The node itself with sound members, or the text that it shows. */
const repairNode = (node: unknown): readonly InlineNode[] => {
  if (!isRecord(node)) return textToContent(plainText(node)) as readonly InlineNode[]
  const { marks: stored, ...bare } = node
  const marks = (Array.isArray(stored) ? stored : [])
    .filter(isSoundMark)
    .filter((mark, index, all) => all.findIndex(({ type }) => type === mark.type) === index)
  const marked = marks.length > 0 ? { marks } : {}
  if (isSoundNode(bare)) return [{ ...bare, ...marked } as unknown as InlineNode]
  const attrs = isRecord(node.attrs) ? node.attrs : {}
  if (node.type === "wikiLink" && hasId(node)) {
    const { label, ...others } = attrs
    return [{ type: "wikiLink", attrs: others, ...marked } as unknown as InlineNode]
  }
  const text = [node.text, attrs.label, attrs.title].map(plainText).find(Boolean)
  return text ? [{ type: "text", text, ...marked }] : []
}

/** Comes back as it is when nothing is wrong with it. */
export const repairContent = (content: unknown): InlineContent => {
  if (!Array.isArray(content)) return textToContent(plainText(content))
  return content.every(isSoundNode) ? content : content.flatMap(repairNode)
}

/** Takes the JSON text of a `content` column. */
export const readStoredContent = (json: string): InlineContent => repairContent(JSON.parse(json))
