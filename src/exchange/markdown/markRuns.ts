/** Sets the marks of texts, and splits content by its marks. */
import type { InlineContent, InlineMark, InlineNode } from "#model/content/inlineContent.ts"

type HighlightMark = Extract<InlineMark, { type: "highlight" }>

interface HighlightRun {
  readonly highlight: HighlightMark | null
  /** Without highlight marks, since the run has the highlight. */
  readonly nodes: readonly InlineNode[]
}

/** The node with these marks in place of its own. A node without marks has no `marks` at all. */
export const withMarks = (node: InlineNode, marks: readonly InlineMark[]): InlineNode => {
  const { marks: _, ...bare } = node
  return marks.length ? { ...bare, marks } : bare
}

export const withoutMarks = (node: InlineNode, ...types: InlineMark["type"][]): InlineNode => {
  const { marks = [] } = node
  const kept = marks.filter(mark => !types.includes(mark.type))
  return kept.length < marks.length ? withMarks(node, kept) : node
}

const highlightOf = (node: InlineNode): HighlightMark | null => {
  if (node.type !== "text" && node.type !== "wikiLink") return null
  return node.marks?.find((mark): mark is HighlightMark => mark.type === "highlight") ?? null
}

const sameHighlight = (a: HighlightMark | null, b: HighlightMark | null): boolean =>
  a && b ? (a.attrs?.color ?? null) === (b.attrs?.color ?? null) : a === b

/** Groups neighbours with the same highlight colour, so that one highlight is drawn across them. */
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

/** A text without the blanks at its ends, and these blanks. A text of nothing but blanks is `plain`. */
type TrimmedText =
  | { readonly lead: string; readonly core: string; readonly trail: string }
  | { readonly plain: string }

const emphasis: readonly InlineMark["type"][] = ["bold", "italic", "strike", "underline"]

/** Splits the blanks off an emphasized text: Markdown has no emphasis that begins or ends with a blank. */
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
