/*
 * Edits inline content in three ways: it replaces found text, turns mentions into links and
 * toggles highlights. Replacing and linking work on plain blocks and on table cells alike; cells
 * are written back through setTableCells, so that the table's content follows. Positions of
 * matches refer to the text before the edit, hence matches are grouped by block and cell and
 * applied together. Highlighting works on whole nodes and first decides for all blocks at once
 * whether to add or remove.
 */
import { groupBy } from "#shared/lib/groupBy.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import type { Block } from "../blocks/block.ts"
import { kindHolds } from "../blocks/blockKinds.ts"
import type { TreeDraft } from "../blocks/treeDraft.ts"
import { isInScope } from "../blocks/treeReading.ts"
import { contentPlainText, joinContent } from "../content/contentText.ts"
import type { InlineContent, InlineMark, InlineNode } from "../content/inlineContent.ts"
import {
  exactKey,
  type FindMatch,
  findInOutline,
  isSearchable,
  replaceSpans,
} from "../find/findMatches.ts"
import { type FindMention, mentionFinder } from "../find/mentions.ts"
import type { TextSpan } from "../find/searchTerms.ts"
import { tableCellsOf } from "../kinds/table.ts"
import { setTableCells, withCell } from "./tableEdits.ts"
import type { OpHandlers } from "./treeOp.ts"

const spanOf = ({ from, to }: FindMatch): TextSpan => [from, to]

/** Replaces spans of a text block, or of cells of a table, in one change of the block. */
const replaceInBlock = (
  tree: TreeDraft,
  block: Block,
  matches: readonly FindMatch[],
  replacement: string,
  now: number,
): boolean => {
  const cells = tableCellsOf(block)
  if (!cells) {
    // Code keeps the line breaks of a replacement, other text gets spaces for them.
    const isCode = kindHolds(block.kind, "code")
    const content = replaceSpans(block.content, matches.map(spanOf), replacement, isCode)
    return tree.edit(block.id, { content }, now)
  }
  let changed = cells
  // All spans of a cell go into one call, because replacing the first would shift the next: in
  // "Foo foo" they are 0 to 3 and 4 to 7. The key is a string such as "0,2", as two equal arrays
  // wouldn't group.
  for (const found of groupBy(matches, ({ cell }) => String(cell)).values()) {
    // Matches in a table must carry their cell. replaceMatch checks that before it calls.
    const [row, column] = found[0]!.cell!
    const cell = cells[row]![column]!
    const content = replaceSpans(cell, found.map(spanOf), replacement, false)
    if (!sameValue(content, cell)) changed = withCell(changed, row, column, content)
  }
  // The grid is a new array only if some cell differs, so comparing references is enough.
  // Replacing "foo" with "foo" leaves the table untouched.
  return changed !== cells && setTableCells(tree, block, changed, now)
}

export const replaceOps: OpHandlers<"replaceMatch" | "replaceAllMatches"> = {
  replaceMatch: (tree, { id, cell, from, to, expected, replacement }, { now, scope }) => {
    const block = tree.blocks.get(id)
    if (!block || !isInScope(tree, scope, id) || !isSearchable(block.kind)) return false
    const cells = tableCellsOf(block)
    // A cell must be given for a table and for nothing else, or the positions would refer to the
    // wrong text.
    if (Boolean(cell) !== kindHolds(block.kind, "cells")) return false
    const content = cell ? cells?.[cell[0]]?.[cell[1]] : block.content
    // The text may have changed since it was searched.
    if (!content || contentPlainText(content).slice(from, to) !== expected) return false
    const match: FindMatch = { part: "notes", blockId: id, ...(cell && { cell }), from, to }
    return replaceInBlock(tree, block, [match], replacement, now)
  },

  replaceAllMatches: (tree, { query, replacement, matchCase }, { now, scope }) => {
    // All matches are found before the first edit, and each block is then changed once with all of
    // its own.
    const matches = findInOutline(tree, "notes", query, exactKey(matchCase), scope)
    let changed = false
    for (const [id, found] of groupBy(matches, ({ blockId }) => blockId)) {
      // The call stands in the condition so that it runs for every block; `changed ||
      // replaceInBlock(...)` would stop after the first success.
      if (replaceInBlock(tree, tree.blocks.get(id)!, found, replacement, now)) changed = true
    }
    return changed
  },
}

/** The content with the first plain mention turned into a link that reads as it was written. */
const linkInContent = (
  content: InlineContent,
  text: string,
  targetId: string,
  findMention: FindMention,
): InlineContent | null => {
  // Nodes are searched one by one, so a mention split by formatting isn't found.
  for (const [index, node] of content.entries()) {
    if (node.type !== "text") continue
    if (node.marks?.some(({ type }) => type === "link" || type === "code")) continue
    const mention = findMention(node.text, text)
    if (!mention) continue
    const [from, to] = mention
    // The label keeps the written case and the link takes over the marks, so a bold mention stays
    // bold.
    const link: InlineNode = {
      type: "wikiLink",
      attrs: { id: targetId, label: node.text.slice(from, to) },
      ...(node.marks?.length && { marks: node.marks }),
    }
    const pieces: InlineNode[] = [
      { ...node, text: node.text.slice(0, from) },
      link,
      { ...node, text: node.text.slice(to) },
    ]
    // A mention at the start or end of a node leaves an empty piece, which is dropped. The link is
    // let through by reference, as hasText is false for it.
    return content.toSpliced(index, 1, ...pieces.filter(piece => piece === link || hasText(piece)))
  }
  return null
}

const hasText = (node: InlineNode): boolean => node.type === "text" && node.text !== ""

const linkInBlock = (
  tree: TreeDraft,
  id: string,
  text: string,
  targetId: string,
  findMention: FindMention,
  now: number,
): boolean => {
  const block = tree.blocks.get(id)
  // Code is plain text; a link in it would neither show nor stay.
  if (!block || !text || kindHolds(block.kind, "code")) return false
  if (!kindHolds(block.kind, "cells")) {
    const content = linkInContent(block.content, text, targetId, findMention)
    return content !== null && tree.edit(id, { content }, now)
  }
  // Stored cells that form no grid count as none, and the result is false.
  const cells = tableCellsOf(block) ?? []
  for (const [row, contents] of cells.entries()) {
    for (const [column, cell] of contents.entries()) {
      const content = linkInContent(cell, text, targetId, findMention)
      if (!content) continue
      // Returning here limits the edit to one link per call, in the first cell by rows that has a
      // mention.
      return setTableCells(tree, block, withCell(cells, row, column, content), now)
    }
  }
  return false
}

export const mentionOps: OpHandlers<"linkMention" | "linkMentions"> = {
  linkMention: (tree, { id, text, targetId, longerNames = [] }, { now }) =>
    linkInBlock(tree, id, text, targetId, mentionFinder(longerNames), now),

  linkMentions: (tree, { items, targetId, longerNames = [] }, { now }) => {
    // One finder serves all items, as the longer names are the same for each.
    const findMention = mentionFinder(longerNames)
    let changed = false
    for (const { id, text } of items) {
      if (linkInBlock(tree, id, text, targetId, findMention, now)) changed = true
    }
    return changed
  },
}

/**
 * Line breaks and empty texts don't count. Otherwise a block that holds one would never be full,
 * and its highlight could not be toggled off.
 */
const isHighlightable = (node: InlineNode): boolean =>
  node.type === "wikiLink" || (node.type === "text" && node.text !== "")

const isHighlight = ({ type }: InlineMark): boolean => type === "highlight"

const isHighlighted = (node: InlineNode): boolean => node.marks?.some(isHighlight) ?? false

const withoutHighlight = (node: InlineNode): InlineNode => {
  if (!isHighlighted(node)) return node
  const { marks, ...bare } = node
  const others = marks!.filter(mark => !isHighlight(mark))
  // Without other marks the property goes entirely, instead of staying as an empty list.
  return others.length ? { ...bare, marks: others } : bare
}

/** Text that is already highlighted keeps its colour. */
const withHighlight = (node: InlineNode, color: string | undefined): InlineNode => {
  if (!isHighlightable(node) || isHighlighted(node)) return node
  const mark: InlineMark = { type: "highlight", ...(color && { attrs: { color } }) }
  return { ...node, marks: [...(node.marks ?? []), mark] }
}

export const highlightOps: OpHandlers<"toggleHighlight"> = {
  toggleHighlight: (tree, { ids, color }, { now }) => {
    // A repeated id is handled once, and unknown ids are skipped.
    const blocks = [...new Set(ids)]
      .map(id => tree.blocks.get(id))
      .filter(block => block !== undefined)
      .filter(({ kind, content }) => kindHolds(kind, "text") && content.some(isHighlightable))
    if (!blocks.length) return false
    // `every` is true for an empty list, but the filter above has left only blocks with something
    // to highlight.
    const isFull = ({ content }: { content: InlineContent }) =>
      content.filter(isHighlightable).every(isHighlighted)
    // One block that isn't full makes the toggle fill them all; removal needs every block to be
    // full.
    const remove = blocks.every(isFull)
    for (const block of blocks) {
      const content = joinContent(
        block.content.map(node => (remove ? withoutHighlight(node) : withHighlight(node, color))),
      )
      tree.edit(block.id, { content }, now)
    }
    return true
  },
}
