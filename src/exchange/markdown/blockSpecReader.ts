/**
 * Reads block specs from the clipboard. Any web page can put blocks there, and pasted blocks are stored
 * and synced, so only what this application could have written itself gets through.
 */

import type { BlockProps, BlockSpec } from "#model/blocks/block.ts"
import { isKnownKind, kindHolds } from "#model/blocks/blockKinds.ts"
import { contentMarkupText, joinContent, textToContent } from "#model/content/contentText.ts"
import type { InlineContent, InlineMark, InlineNode } from "#model/content/inlineContent.ts"
import { type TableCells, tablePalette, tableText } from "#model/kinds/table.ts"
import { isOpenableHref, schemeOf } from "#model/links/fileLinks.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { withoutCountlessRuns } from "./drawingLimits.ts"
import { withMarks } from "./markRuns.ts"

/**
 * Whether a link may be stored. One without a scheme is harmless, and somebody may still be writing it.
 */
const isHarmless = (href: string): boolean => !schemeOf(href) || isOpenableHref(href)

/**
 * Builds a new mark from the known types. Null costs the text only this mark, not its letters.
 */
const readMark = (mark: unknown): InlineMark | null => {
  if (!isRecord(mark)) return null
  const attrs = isRecord(mark.attrs) ? mark.attrs : {}
  switch (mark.type) {
    case "bold":
    case "italic":
    case "strike":
    case "underline":
    case "code":
      // Only the type is copied, so attributes that came with such a mark are lost.
      return { type: mark.type }
    case "link": {
      const { href } = attrs
      return typeof href === "string" && isHarmless(href)
        ? { type: "link", attrs: { ...attrs, href } }
        : null
    }
    case "highlight":
      // A highlight is complete without a colour, but a text colour without one says nothing and
      // is dropped below.
      return typeof attrs.color === "string"
        ? { type: "highlight", attrs: { color: attrs.color } }
        : { type: "highlight" }
    case "textColor":
      return typeof attrs.color === "string"
        ? { type: "textColor", attrs: { color: attrs.color } }
        : null
    default:
      return null
  }
}

/** Keeps one mark of each type: the editor refuses a text with two. */
const readMarks = (marks: unknown): InlineMark[] => {
  // A later mark replaces an earlier one of its type but keeps the earlier place: bold, link A,
  // link B becomes bold, link B.
  const byType = new Map<string, InlineMark>()
  for (const stored of Array.isArray(marks) ? marks : []) {
    const mark = readMark(stored)
    if (mark) byType.set(mark.type, mark)
  }
  return [...byType.values()]
}

/**
 * Reads a node without its marks, which readContent adds afterwards. Empty texts and links without
 * an id give null, and the node disappears.
 */
const readBareNode = (node: Readonly<Record<string, unknown>>): InlineNode | null => {
  const attrs = isRecord(node.attrs) ? node.attrs : {}
  const { id, label } = attrs
  const hasId = typeof id === "string" && id !== ""
  switch (node.type) {
    case "text":
      return typeof node.text === "string" && node.text ? { type: "text", text: node.text } : null
    case "hardBreak":
      return { type: "hardBreak" }
    case "wikiLink": {
      const ownLabel = typeof label === "string" && label ? { label } : {}
      return hasId ? { type: "wikiLink", attrs: { id, ...ownLabel } } : null
    }
    case "blockRef":
      return hasId ? { type: "blockRef", attrs: { id } } : null
    default:
      return null
  }
}

/**
 * Anything but a list counts as empty content, and a node that can't be read is left out without
 * affecting its neighbours.
 */
const readContent = (content: unknown): InlineContent => {
  if (!Array.isArray(content)) return []
  const nodes = content.flatMap((node): InlineNode[] => {
    const bare = isRecord(node) ? readBareNode(node) : null
    if (!bare) return []
    return [withMarks(bare, readMarks(node.marks))]
  })
  // The limit comes last because it counts the joined nodes. With more than 5000 of them, all
  // texts lose their marks.
  return withoutCountlessRuns(joinContent(nodes))
}

/** The props that must be texts in blocks of every kind. */
const textProps = new Set(
  "src title name text mime lang assetId previewId callout icon codeView".split(" "),
)

/**
 * Drops unsound props one by one, so a bad address doesn't cost the block its title. The cells of
 * a table aren't texts and pass here; readTableProps reads them afterwards.
 */
const readProps = (props: unknown): BlockProps => {
  const isSound = ([name, value]: readonly [string, unknown]): boolean => {
    if (!textProps.has(name)) return true
    return typeof value === "string" && (name !== "src" || isHarmless(value))
  }
  return isRecord(props) ? Object.fromEntries(Object.entries(props).filter(isSound)) : {}
}

/** Reads a table's cells or colours. Null if the rows aren't equally long. */
const readGrid = <Cell>(grid: unknown, readCell: (cell: unknown) => Cell): Cell[][] | null => {
  if (!Array.isArray(grid) || !grid.every(Array.isArray)) return null
  // Without rows the width is undefined, and with an empty first row it is 0. Both give null, as
  // do rows of 2, 2 and 3 cells.
  const width = grid[0]?.length
  return width && grid.every(row => row.length === width)
    ? grid.map(row => row.map(readCell))
    : null
}

/**
 * Only unusable cells make the whole table fail. Unusable colours, alignments or widths are just
 * left off.
 */
const readTableProps = (props: BlockProps): (BlockProps & { cells: TableCells }) | null => {
  const cells = readGrid(props.cells, readContent)
  if (!cells) return null
  // These three are taken out of the rest, or the spread below would bring back the values that
  // failed their check.
  const { cellColors, align, colWidths, ...others } = props
  // An unknown colour becomes null instead of being removed, so the colours after it keep their
  // columns.
  const colors = readGrid(cellColors, color => tablePalette.find(known => known === color) ?? null)
  return {
    ...others,
    cells,
    ...(colors && { cellColors: colors }),
    ...(Array.isArray(align) && { align }),
    ...(Array.isArray(colWidths) && { colWidths }),
  }
}

/**
 * A block of unknown kind keeps its content but loses its kind and props.
 */
const readBlock = (spec: Readonly<Record<string, unknown>>): BlockSpec => {
  const content = readContent(spec.content)
  const kind = isKnownKind(spec.kind) ? spec.kind : undefined
  const props = readProps(spec.props)
  // Spreading false or an empty text adds nothing, so these fields are absent unless they hold
  // something.
  const block = {
    ...(typeof spec.id === "string" && spec.id && { id: spec.id }),
    ...(spec.collapsed === true && { collapsed: true }),
  }
  // The content of a table is made from the cells that were read, and the content in the spec is
  // used only if the table is broken.
  if (kindHolds(kind, "cells")) {
    const table = readTableProps(props)
    // A broken table becomes a block with the table's text.
    return table
      ? { ...block, kind, content: tableText(table.cells), props: table }
      : { ...block, content }
  }
  return {
    ...block,
    content: kindHolds(kind, "code") ? textToContent(contentMarkupText(content)) : content,
    ...(kind && { kind }),
    ...(kind && Object.keys(props).length && { props }),
  }
}

/** The deepest level on which blocks are read. Children below it become siblings. */
export const deepestLevel = 200

/**
 * Returns the blocks in the order of the document. Entries that aren't records are skipped
 * together with their children.
 */
export const readBlockSpecs = (specs: unknown, level = 1): BlockSpec[] => {
  if (!Array.isArray(specs)) return []
  const read: BlockSpec[] = []
  // The list is a stack: it is reversed so that pop takes the first block first.
  const waiting = specs.toReversed()
  while (waiting.length) {
    const spec: unknown = waiting.pop()
    if (!isRecord(spec)) continue
    const block = readBlock(spec)
    const below: unknown[] = Array.isArray(spec.children) ? spec.children : []
    // The recursion ends at the deepest level, so deeply nested input can't exhaust the call
    // stack. The loop reads what lies below.
    const children = level < deepestLevel ? readBlockSpecs(below, level + 1) : []
    read.push(children.length ? { ...block, children } : block)
    // Pushed in reverse, the children come next, before the later siblings. If A holds B and C and
    // is followed by D, the result is A, B, C, D.
    if (level === deepestLevel) for (const child of below.toReversed()) waiting.push(child)
  }
  return read
}
