import {
  type Attrs,
  DOMParser,
  DOMSerializer,
  Fragment,
  type Node,
  type ParseOptions,
  type ParseRule,
} from "prosemirror-model"
import type { MarkViewConstructor } from "prosemirror-view"
import { editorSchema } from "../content/schema.ts"

/** A range of the nodes in a parent, which the page shows as one line. */
interface Line {
  readonly parent: globalThis.Node
  readonly from: number
  readonly to: number
}

const blocks = new Set(
  "ADDRESS ARTICLE BLOCKQUOTE CENTER DD DIV DL DT H1 H2 H3 H4 H5 H6 HR LI OL P PRE SECTION TABLE TBODY TD TR UL".split(
    " ",
  ),
)

const linesOf = (
  parent: globalThis.Node,
  from = 0,
  to = parent.childNodes.length,
): readonly Line[] => {
  const lines: Line[] = []
  let start = from
  const endLine = (end: number) => {
    if (end > start) lines.push({ parent, from: start, to: end })
  }
  for (let index = from; index < to; index++) {
    const child = parent.childNodes[index]!
    if (!blocks.has(child.nodeName)) continue
    endLine(index)
    lines.push(...linesOf(child))
    start = index + 1
  }
  endLine(to)
  return lines.length ? lines : [{ parent, from, to }]
}

/**
 * Reads the text that the browser has written into the editor. Dictation, keyboards and extensions can
 * split the paragraph; all of its lines then stay in the text, with line breaks between them.
 */
class TextReader extends DOMParser {
  override parse(dom: globalThis.Node, options: ParseOptions = {}): Node {
    const { topNode, context, findPositions: places = [] } = options
    const lines = linesOf(dom, options.from, options.to)
    const block = context?.doc.firstChild
    if (lines.length < 2 || !topNode || !block) return super.parse(dom, options)
    const isWhole = topNode.type === editorSchema.topNodeType
    const lineBreak = block.type.spec.code
      ? editorSchema.text("\n")
      : editorSchema.nodes.hardBreak.create()
    let content = Fragment.empty
    for (const [index, { parent, from, to }] of lines.entries()) {
      if (index) content = content.addToEnd(lineBreak)
      const found = places.map(({ node, offset }) => ({ node, offset }) as (typeof places)[number])
      const line = super.parse(parent, {
        ...options,
        topNode: block,
        topMatch: block.type.contentMatch,
        findPositions: found,
        from,
        to,
      })
      found.forEach(({ pos }, at) => {
        if (pos !== undefined) places[at]!.pos = content.size + pos + (isWhole ? 1 : 0)
      })
      content = content.append(line.content)
    }
    const text = block.type.create(block.attrs, content)
    return isWhole ? topNode.type.create(topNode.attrs, text) : text
  }
}

const drawnLinks = new WeakMap<globalThis.Node, Attrs>()

export const linkView: MarkViewConstructor = mark => {
  const drawn = DOMSerializer.renderSpec(document, editorSchema.marks.link.spec.toDOM!(mark, true))
  drawnLinks.set(drawn.dom, mark.attrs)
  return drawn
}

/**
 * Reads links by their original attributes. While an input method writes in a link, ProseMirror parses the
 * link's element, which lacks some of them, and a link that reads differently would be lost.
 */
const drawnLink: ParseRule = {
  tag: "a, span",
  mark: "link",
  getAttrs: element => drawnLinks.get(element) ?? false,
}

export const textReader = new TextReader(editorSchema, [
  drawnLink,
  ...DOMParser.fromSchema(editorSchema).rules,
])
