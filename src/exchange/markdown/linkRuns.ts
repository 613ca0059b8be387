import { contentLength } from "#model/content/contentText.ts"
import type {
  InlineContent,
  InlineMark,
  InlineNode,
  LinkTarget,
} from "#model/content/inlineContent.ts"
import { withMarks } from "./markRuns.ts"

type LinkMark = Extract<InlineMark, { type: "link" }>

const isLink = (mark: InlineMark): mark is LinkMark => mark.type === "link"

/** The web address that a text links to, or null. */
export const linkHref = (node: InlineNode): string | null => {
  const href: unknown = node.type === "text" ? node.marks?.find(isLink)?.attrs?.href : null
  return typeof href === "string" ? href : null
}

interface LinkSpan {
  readonly target: LinkTarget
  readonly start: number
  end: number
}

const spanTarget = (node: InlineNode): LinkTarget | null => {
  if (node.type === "wikiLink") return { type: "object", id: node.attrs.id }
  if (node.type === "blockRef") return { type: "block", id: node.attrs.id }
  const href = linkHref(node)
  return href === null ? null : { type: "url", href }
}

const sameTarget = (a: LinkTarget, b: LinkTarget): boolean =>
  a.type === "url" ? b.type === "url" && a.href === b.href : b.type === a.type && a.id === b.id

const linkSpans = (content: InlineContent): LinkSpan[] => {
  const spans: LinkSpan[] = []
  let start = 0
  for (const node of content) {
    const end = start + contentLength([node])
    const target = spanTarget(node)
    const last = spans.at(-1)
    if (target?.type === "url" && last?.end === start && sameTarget(last.target, target)) {
      last.end = end
    } else if (target) spans.push({ target, start, end })
    start = end
  }
  return spans
}

/**
 * The link that is opened for a caret at the offset: the object or block linked right before it, else the
 * link that it touches, else the only target in the whole content.
 */
export const linkTargetAt = (content: InlineContent, offset: number): LinkTarget | null => {
  const spans = linkSpans(content)
  const found =
    spans.find(({ target, end }) => target.type !== "url" && end === offset) ??
    spans.find(({ start, end }) => start <= offset && offset <= end)
  if (found) return found.target
  const [first] = spans
  return first && spans.every(span => sameTarget(span.target, first.target)) ? first.target : null
}

/** Neighbouring texts that link to the same address. `start` and `end` are indexes of nodes. */
export interface LinkRun {
  readonly start: number
  readonly end: number
  readonly href: string
  readonly text: string
}

export const linkRuns = (content: InlineContent): LinkRun[] => {
  const runs: LinkRun[] = []
  content.forEach((node, index) => {
    const href = linkHref(node)
    if (node.type !== "text" || href === null) return
    const last = runs.at(-1)
    if (last?.end === index && last.href === href) {
      runs[runs.length - 1] = { ...last, end: index + 1, text: last.text + node.text }
    } else runs.push({ start: index, end: index + 1, href, text: node.text })
  })
  return runs
}

const withLink = (node: InlineNode, href: string | null | undefined): InlineNode => {
  const others = (node.marks ?? []).filter(mark => !isLink(mark))
  return withMarks(node, href ? [...others, { type: "link", attrs: { href } }] : others)
}

/**
 * Gives a link another text and address. Without an address the text stays, without a link. Null if there
 * is no such link or the text is empty.
 */
export const replaceLinkRun = (
  content: InlineContent,
  number: number,
  text: string,
  href: string | null | undefined,
): InlineContent | null => {
  const run = linkRuns(content)[number]
  if (!run || !text) return null
  const first = content[run.start]!
  const nodes =
    text === run.text ? content.slice(run.start, run.end) : [{ ...first, text } as InlineNode]
  return content.toSpliced(run.start, run.end - run.start, ...nodes.map(n => withLink(n, href)))
}
