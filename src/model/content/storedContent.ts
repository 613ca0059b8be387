/**
 * Stored rich text is repaired as it is read. One bad piece, written by a faulty client or by hand, must
 * not take its whole note away: it becomes text, or goes. What is sound stays as it is, and so do nodes
 * and marks of types that only a newer version knows.
 */
import { isRecord } from "#shared/lib/isRecord.ts"
import { textToContent } from "./contentText.ts"
import type { InlineContent, InlineNode } from "./inlineContent.ts"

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

/** Returns the very same content when nothing is wrong with it. */
export const repairContent = (content: unknown): InlineContent => {
  if (!Array.isArray(content)) return textToContent(plainText(content))
  return content.every(isSoundNode) ? content : content.flatMap(repairNode)
}

/** Reads the JSON text of a `content` column. Text that is no JSON becomes the content as it stands. */
export const readStoredContent = (json: string): InlineContent => {
  try {
    return repairContent(JSON.parse(json))
  } catch {
    return repairContent(json)
  }
}
