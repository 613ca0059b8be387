/** Sets the marks of a text, and groups and trims marked texts. */
import type { InlineContent, InlineMark, InlineNode } from "#model/content/inlineContent.ts"

type HighlightMark = Extract<InlineMark, { type: "highlight" }>

interface HighlightRun {
  readonly highlight: HighlightMark | null
  /** Without their own highlight marks when the run has one. */
  readonly nodes: readonly InlineNode[]
}

/** With these marks in place of its own. Without any, a node has no list of them either. */
export const withMarks = (node: InlineNode, marks: readonly InlineMark[]): InlineNode => {
  const { marks: _, ...bare } = node
  return marks.length ? { ...bare, marks } : bare
}

export const withoutMarks = (node: InlineNode, ...types: InlineMark["type"][]): InlineNode => {
  const { marks = [] } = node
  const left = marks.filter(mark => !types.includes(mark.type))
  return left.length < marks.length ? withMarks(node, left) : node
}

const highlightOf = (node: InlineNode): HighlightMark | null => {
  if (node.type !== "text" && node.type !== "wikiLink") return null
  return node.marks?.find((mark): mark is HighlightMark => mark.type === "highlight") ?? null
}

const sameHighlight = (a: HighlightMark | null, b: HighlightMark | null): boolean =>
  a && b ? (a.attrs?.color ?? null) === (b.attrs?.color ?? null) : a === b

/** Neighbours with one highlight colour, so that they show as one stroke of the pen. */
export const splitHighlightRuns = (content: InlineContent): HighlightRun[] => {
  const runs: { highlight: HighlightMark | null; nodes: InlineNode[] }[] = []
  for (const node of content) {
    const highlight = highlightOf(node)
    const bare = highlight ? withoutMarks(node, "highlight") : node
    const last = runs.at(-1)
    if (last && sameHighlight(last.highlight, highlight)) last.nodes.push(bare)
    else runs.push({ highlight, nodes: [bare] })
  }
  return runs
}

/** A node's text with the blanks around it apart, or a text of blanks alone as `plain`. */
type TrimmedText =
  | { readonly lead: string; readonly core: string; readonly trail: string }
  | { readonly plain: string }

const emphasis: readonly InlineMark["type"][] = ["bold", "italic", "strike", "underline"]

/** Emphasis must begin and end at a visible character to be read back. */
export const splitEmphasisWhitespace = (node: InlineNode): TrimmedText => {
  if (node.type !== "text") return { lead: "", core: "", trail: "" }
  const { text, marks = [] } = node
  const has = (...types: InlineMark["type"][]) => marks.some(mark => types.includes(mark.type))
  if (has("code") || !has(...emphasis)) return { lead: "", core: text, trail: "" }
  const core = text.trim()
  if (text && !core) return { plain: text }
  const start = text.length - text.trimStart().length
  return { lead: text.slice(0, start), core, trail: text.slice(start + core.length) }
}
