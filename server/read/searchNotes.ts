/** Searches the texts of all notes, which devices have only in part. `lineSearch.ts` says what a hit is. */
import { syncedTables } from "#exchange/syncedTables.ts"
import type { TitleOf } from "#model/content/contentText.ts"
import {
  createLineSearch,
  type FoundLines,
  type LineCloseness,
  type LineSearch,
  lastRank,
  lineCloseness,
} from "#model/find/lineSearch.ts"
import { blockSearchText } from "#model/links/mediaFiles.ts"
import { firstOf } from "#shared/lib/firstOf.ts"
import type { Room } from "../fairness/memoryBudget.ts"
import type { Row } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { type LiveNote, type Reader, titleReader, wholeTitle } from "./liveNotes.ts"
import { type BlockText, mediaProps, readContent, textsOf, titlesInLine } from "./noteTexts.ts"

/** A matching block: its row, its text as people read it, and the title and class of its note. */
export type BlockHit = Row & {
  readonly text: string
  readonly title: string
  readonly object_class_id: string
}

/** Matching blocks, and for each the blocks around it. `depth` is 1 for its parent and rises to the top. */
export interface HitsInContext {
  readonly rows: readonly BlockHit[]
  readonly ancestors: readonly (Row & { readonly hit: string; readonly depth: number })[]
}

const selectBlock = perStore(({ db }) =>
  db.prepare<[string], Row>(
    `SELECT id, ${syncedTables.blocks.columns.join(", ")} FROM blocks WHERE id = ?`,
  ),
)

export const readHit = (store: Store, blockId: string, note: LiveNote): BlockHit | null => {
  const row = selectBlock(store).get(blockId)
  if (!row) return null
  const titleOf = titlesInLine(titleReader(store, row.space_id ?? null))
  const { content, kind, props } = row
  const text = blockSearchText(readContent(content), kind, mediaProps(kind, props), titleOf)
  return { ...row, text, title: note.title, object_class_id: note.class_id }
}

/** The size of an answer, in characters. There is room for some thousand blocks. */
const mostCharacters = 4_000_000

/** Returns a function that says whether the answer has room for a further row. The first one always fits. */
export const createRoom = (room: Room) => {
  let characters = 0
  return ({ content, props, text = "" }: Row): boolean => {
    const isFirst = characters === 0
    const length = [content, props, text].reduce<number>(
      (sum, value) => sum + String(value).length,
      0,
    )
    room.need(length)
    characters += length
    return isFirst || characters <= mostCharacters
  }
}

/** The found blocks that fit into an answer. Blocks that were deleted since are skipped. */
const readHits = async (
  { store, takeBreak, room }: Reader,
  found: readonly (readonly [blockId: string, note: LiveNote])[],
): Promise<readonly BlockHit[]> => {
  const hasRoom = createRoom(room)
  const hits: BlockHit[] = []
  for (const [id, note] of found) {
    await takeBreak()
    const hit = readHit(store, id, note)
    if (!hit) continue
    if (!hasRoom(hit)) break
    hits.push(hit)
  }
  return hits
}

/**
 * The most ancestors that are read for a hit. Nobody nests deeper, and a cycle of parents would never end.
 */
const mostAbove = 100

/** Adds the ancestors of the hits, as far as they fit into an answer. */
export const withAncestors = async (
  { store, takeBreak, room }: Reader,
  rows: readonly BlockHit[],
): Promise<HitsInContext> => {
  const hasRoom = createRoom(room)
  const known = new Map<string, Row | undefined>()
  const ancestors: HitsInContext["ancestors"][number][] = []
  for (const hit of rows) {
    let { parent_id: parentId } = hit as Row
    for (let depth = 1; typeof parentId === "string" && depth <= mostAbove; depth++) {
      await takeBreak()
      if (!known.has(parentId)) known.set(parentId, selectBlock(store).get(parentId))
      const parent = known.get(parentId)
      if (!parent) break
      if (!hasRoom(parent)) return { rows, ancestors }
      ancestors.push({ ...parent, hit: hit.id, depth })
      parentId = parent.parent_id
    }
  }
  return { rows, ancestors }
}

/** Returns a function that finds the lines of a note for a query, the last changed first. */
const hitFinder = (reader: Reader, search: LineSearch, titleOf: TitleOf) => {
  return async (note: LiveNote): Promise<FoundLines<BlockText>> => {
    const pieces: FoundLines<BlockText>[] = []
    for (const texts of textsOf(reader, note.id)) {
      const lines = texts.map(text => text.withTitles?.(titleOf) ?? text)
      pieces.push(search.find(lines, wholeTitle(reader.store, note)))
      await reader.takeBreak()
    }
    const areApart = pieces.every(piece => piece.areApart)
    const found = pieces.filter(piece => piece.areApart === areApart)
    return {
      lines: found.length === 1 ? found[0]!.lines : found.flatMap(piece => piece.lines),
      areApart,
    }
  }
}

/**
 * How many hits of a note are listed before those of older notes. The open note is often the last edited;
 * without this limit its hits, which the device leaves out, could fill the whole list.
 */
const firstHits = 3

/** Finds lines for a query, the best first. Among equally good ones, recently edited notes come first. */
export const searchBlocks = async (
  reader: Reader,
  query: string,
  limit: number,
): Promise<readonly BlockHit[]> => {
  const { notes, titleOf } = await reader.list()
  const search = createLineSearch(query)
  const hitsIn = hitFinder(reader, search, titleOf)
  /** For each rank the first hits of every note, and behind them the others. */
  const ranks = Array.from({ length: lastRank + 1 }, () => ({
    first: [] as [string, LiveNote][],
    others: [] as [string, LiveNote][],
  }))
  for (const note of notes) {
    if (ranks[0]!.first.length >= limit) break
    const counts = ranks.map(() => 0)
    const { lines, areApart } = await hitsIn(note)
    for (const line of lines) {
      const rank = areApart ? lastRank : search.rankOf(line)
      const { first, others } = ranks[rank]!
      const list = counts[rank]!++ < firstHits ? first : others
      if (list.length < limit) list.push([line.id, note])
    }
  }
  const hits = ranks.flatMap(({ first, others }) => [...first, ...others])
  return readHits(reader, hits.slice(0, limit))
}

export interface NoteHits {
  readonly object_id: string
  readonly n: number
  /** Of the best hit. */
  readonly closeness: LineCloseness
}

export const countHits = async (reader: Reader, query: string): Promise<NoteHits[]> => {
  const { notes, titleOf } = await reader.list()
  const search = createLineSearch(query)
  const hitsIn = hitFinder(reader, search, titleOf)
  const counts: NoteHits[] = []
  for (const note of notes) {
    const { lines, areApart } = await hitsIn(note)
    if (!lines.length) continue
    const inOneLine = lines.some(search.isWhole) ? lineCloseness.words : lineCloseness.parts
    const closeness = areApart ? lineCloseness.apart : inOneLine
    counts.push({ object_id: note.id, n: lines.length, closeness })
  }
  return counts
}

export const searchInNotes = async (
  reader: Reader,
  notes: readonly LiveNote[],
  query: string,
  perNote: number,
): Promise<HitsInContext> => {
  const search = createLineSearch(query)
  const hitsIn = hitFinder(reader, search, (await reader.list()).titleOf)
  const hits: [string, LiveNote][] = []
  for (const note of notes) {
    const { lines, areApart } = await hitsIn(note)
    const ranked = lines.map(line => ({
      id: line.id,
      rank: areApart ? lastRank : search.rankOf(line),
    }))
    const best = firstOf(ranked, perNote, (a, b) => a.rank - b.rank)
    for (const { id } of best) hits.push([id, note])
  }
  return withAncestors(reader, await readHits(reader, hits))
}
