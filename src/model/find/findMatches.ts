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
import type { InlineContent } from "../content/inlineContent.ts"
import { tableCellsOf } from "../kinds/table.ts"

/** The text from `from` up to, not including, `to`. */
export type TextSpan = readonly [from: number, to: number]

export interface FindMatch {
  readonly part: ObjectPart
  readonly blockId: string
  /** The cell, if the match is in a table. */
  readonly cell?: readonly [row: number, column: number]
  readonly from: number
  readonly to: number
}

/** Yields one span at a time, so that the whole text isn't searched for the first match alone. */
type FindSpans = (text: string) => Iterable<TextSpan>

function* findExactly(text: string, query: string): Generator<TextSpan> {
  for (let from = text.indexOf(query); from >= 0; from = text.indexOf(query, from + query.length)) {
    yield [from, from + query.length]
  }
}

function* findPattern(text: string, pattern: RegExp): Generator<TextSpan> {
  for (const { 0: found, index } of text.matchAll(pattern)) yield [index, index + found.length]
}

/** Engines refuse expressions of some ten thousand characters; such a query is pasted text. */
const longestPattern = 2000

/**
 * Compares character by character: expressions fold case one to one, so that a match is as long as it
 * was written and its offsets hold in the text itself.
 */
const spanFinder = (query: string, matchCase: boolean): FindSpans => {
  if (!query || query.includes(objectCharacter)) return () => []
  if (query.length > longestPattern) return text => findExactly(text, query)
  const pattern = new RegExp(escapePattern(query), matchCase ? "gu" : "giu")
  return text => findPattern(text, pattern)
}

export const findInText = (text: string, query: string, matchCase: boolean): Iterable<TextSpan> =>
  spanFinder(query, matchCase)(text)

export const isSearchable = (kind: string | undefined): boolean => !kindCaps(kind).findSkip

export const findInOutline = (
  tree: TreeView,
  part: ObjectPart,
  query: string,
  matchCase: boolean,
  scope: string | null = null,
): FindMatch[] => {
  if (!query || (scope !== null && !tree.blocks.has(scope))) return []
  const spansIn = spanFinder(query, matchCase)
  const matches: FindMatch[] = []
  for (const blockId of scope === null ? documentOrder(tree) : subtreeIds(tree, scope)) {
    const block = tree.blocks.get(blockId)!
    if (kindHolds(block.kind, "cells")) {
      tableCellsOf(block)?.forEach((cells, row) => {
        cells.forEach((content, column) => {
          for (const [from, to] of spansIn(contentPlainText(content))) {
            matches.push({ part, blockId, cell: [row, column], from, to })
          }
        })
      })
    } else if (isSearchable(block.kind)) {
      for (const [from, to] of spansIn(contentPlainText(block.content))) {
        matches.push({ part, blockId, from, to })
      }
    }
  }
  return matches
}

export const findInObject = (
  trees: Readonly<Partial<Record<ObjectPart, TreeView>>>,
  query: string,
  matchCase: boolean,
  scope: { readonly part: ObjectPart; readonly scope: string } | null = null,
): FindMatch[] => {
  const parts = scope ? [scope.part] : findPartOrder
  return parts.flatMap(part => {
    const tree = trees[part]
    return tree ? findInOutline(tree, part, query, matchCase, scope?.scope) : []
  })
}

const placeOf = ({ part, blockId, cell }: FindMatch): string =>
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

/** Escapes a text, so that a regular expression finds exactly that. */
export const escapePattern = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&")
