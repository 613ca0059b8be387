import { findPartOrder, type ObjectPart, type TreeView } from "../blocks/block.ts"
import { kindCaps, kindHolds } from "../blocks/blockKinds.ts"
import { documentOrder, subtreeIds } from "../blocks/treeReading.ts"
import {
  contentLength,
  contentPlainText,
  joinContent,
  marksAt,
  objectCharacter,
  sliceContent,
} from "../content/contentText.ts"
import type {
  BlockRefNode,
  InlineContent,
  InlineNode,
  WikiLinkNode,
} from "../content/inlineContent.ts"
import { tableCellsOf } from "../kinds/table.ts"
import { isTaskLinkBlock } from "../tasks/taskModel.ts"
import { nfc } from "../titles/titleKeys.ts"
import { type KeyOf, lowerCase, placesIn, type TextSpan } from "./searchTerms.ts"

export interface FindMatch {
  readonly part: ObjectPart
  readonly blockId: string
  /** The cell, if the match is in a table. */
  readonly cell?: readonly [row: number, column: number]
  /** A link counts as one character here, like everywhere. */
  readonly from: number
  readonly to: number
  /** Set if the match has text of a link, which nothing can replace. */
  readonly links?: MatchedLinks
}

export interface MatchedLinks {
  /** Where the match begins in the text of its first character, if that is a link. */
  readonly start: number
  /** Where it ends in the text of its last character, if that is a link. */
  readonly end: number
}

/** Only exactly the typed signs are replaced. */
export const exactKey = (matchCase: boolean): KeyOf =>
  matchCase ? nfc : text => lowerCase(nfc(text))

export const isSearchable = (kind: string | undefined): boolean => !kindCaps(kind).findSkip

/** How the page shows a link or reference: its text, and the sign before it, which isn't part of that. */
export interface ShownLink {
  readonly sign?: string
  readonly text: string
}

export type ReadLink = (node: WikiLinkNode | BlockRefNode) => ShownLink

type ContentMatch = Pick<FindMatch, "from" | "to" | "links">

/** Finds what people read, in links and across their edges, too. */
function* findAcrossLinks(
  content: InlineContent,
  findSpans: (text: string) => Iterable<TextSpan>,
  readLink: ReadLink,
): Generator<ContentMatch> {
  /** The links by their places in the text as it is read. `offset` is that in the content. */
  const links: { start: number; textStart: number; end: number; offset: number }[] = []
  let text = ""
  let offset = 0
  for (const node of content) {
    const start = text.length
    if (node.type === "text") text += node.text
    else if (node.type === "hardBreak") text += "\n"
    else {
      const { sign = "", text: read } = readLink(node)
      text += sign + read
      links.push({ start, textStart: start + sign.length, end: text.length, offset })
    }
    offset += node.type === "text" ? node.text.length : 1
  }
  for (const [from, to] of findSpans(text)) {
    const before = links.findLast(({ start }) => start <= from)
    const last = links.findLast(({ start }) => start < to)
    const first = before && from < before.end ? before : undefined
    const ending = last && to <= last.end ? last : undefined
    const touched = last && last.end > from
    yield {
      from: first ? first.offset : from - (before ? before.end - before.offset - 1 : 0),
      to: ending ? ending.offset + 1 : to - (last ? last.end - last.offset - 1 : 0),
      ...(touched && {
        links: {
          start: first ? Math.max(0, from - first.textStart) : 0,
          end: ending ? Math.max(1, to - ending.textStart) : 0,
        },
      }),
    }
  }
}

const isLink = ({ type }: InlineNode): boolean => type === "wikiLink" || type === "blockRef"

/** The matches in an outline, in reading order. With `readLink` the texts of links are searched, too. */
export const findInOutline = (
  tree: TreeView,
  part: ObjectPart,
  query: string,
  keyOf: KeyOf,
  scope: string | null = null,
  readLink?: ReadLink,
): FindMatch[] => {
  if (query.includes(objectCharacter)) return []
  if (scope !== null && !tree.blocks.has(scope)) return []
  const findSpans = (text: string) => placesIn(text, keyOf)(query)
  function* findInContent(content: InlineContent): Generator<ContentMatch> {
    if (readLink && content.some(isLink)) yield* findAcrossLinks(content, findSpans, readLink)
    else for (const [from, to] of findSpans(contentPlainText(content))) yield { from, to }
  }
  const matches: FindMatch[] = []
  for (const blockId of scope === null ? documentOrder(tree) : subtreeIds(tree, scope)) {
    const block = tree.blocks.get(blockId)!
    if (kindHolds(block.kind, "cells")) {
      tableCellsOf(block)?.forEach((cells, row) => {
        cells.forEach((content, column) => {
          for (const found of findInContent(content)) {
            matches.push({ part, blockId, cell: [row, column], ...found })
          }
        })
      })
    } else if (isSearchable(block.kind) || (readLink && isTaskLinkBlock(block))) {
      for (const found of findInContent(block.content)) matches.push({ part, blockId, ...found })
    }
  }
  return matches
}

export const findInObject = (
  trees: Readonly<Partial<Record<ObjectPart, TreeView>>>,
  query: string,
  keyOf: KeyOf,
  scope: { readonly part: ObjectPart; readonly scope: string } | null = null,
  readLink?: ReadLink,
): FindMatch[] => {
  const parts = scope ? [scope.part] : findPartOrder
  return parts.flatMap(part => {
    const tree = trees[part]
    return tree ? findInOutline(tree, part, query, keyOf, scope?.scope, readLink) : []
  })
}

/** The line or cell with the match. */
export const placeOf = ({ part, blockId, cell }: FindMatch): string =>
  `${part} ${blockId} ${cell?.join(" ") ?? ""}`

/**
 * The match to go to after one was replaced: the next one behind the inserted text, which may itself
 * hold the query.
 */
export const nextMatchIndex = (
  replaced: FindMatch,
  replacementLength: number,
  newMatches: readonly FindMatch[],
  oldMatches: readonly FindMatch[],
  oldIndex: number,
): number => {
  if (!newMatches.length) return -1
  const place = placeOf(replaced)
  const behind = newMatches.findIndex(
    match => match.from >= replaced.from + replacementLength && placeOf(match) === place,
  )
  if (behind >= 0) return behind
  const later = new Set((oldIndex < 0 ? [] : oldMatches.slice(oldIndex + 1)).map(placeOf))
  later.delete(place)
  return Math.max(
    0,
    newMatches.findIndex(match => later.has(placeOf(match))),
  )
}

/** A replacement never brings a new line into a paragraph, only into code. */
export const replacementText = (text: string, isCode: boolean): string =>
  text.replaceAll(objectCharacter, "").replace(/\r\n?|\n/g, isCode ? "\n" : " ")

/** Puts the replacement in the place of every span, in the formatting of the text that it replaces. */
export const replaceSpans = (
  content: InlineContent,
  spans: readonly TextSpan[],
  replacement: string,
  isCode: boolean,
): InlineContent => {
  if (!spans.length) return content
  const text = replacementText(replacement, isCode)
  const pieces: InlineContent[] = []
  let end = 0
  for (const [from, to] of spans) {
    if (from < end || to < from) continue
    pieces.push(sliceContent(content, end, from))
    const marks = isCode ? undefined : marksAt(content, from)
    if (text) pieces.push([{ type: "text", text, ...(marks?.length && { marks }) }])
    end = to
  }
  return joinContent(...pieces, sliceContent(content, end, contentLength(content)))
}
