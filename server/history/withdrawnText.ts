/**
 * A point of the history keeps the state before its edits. Text that is written and deleted again within
 * one point would be in no version, so a deletion of such text begins a new point.
 */
import { textColumns } from "#exchange/mergeRow.ts"
import { isUnitKind } from "#model/blocks/blockKinds.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { containsText } from "../fairness/containsText.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import type { Row } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { pickColumns } from "../upload/uploadSession.ts"
import { type HistoryAuthor, openPointOf, type PastRow, rowBeforePoint } from "./historyPoints.ts"

/**
 * In bytes, as a Chinese character says more than a letter. Shorter deletions within lines are corrections or
 * belong to the search for words, and get no version.
 */
const shortText = 30

/** A short sentence counts as well if it had stood for a while and hardly anything of it remains. */
const shortSentence = { bytes: 12, share: 0.75, stoodMs: 10_000 }

interface BlockChange {
  readonly before: Row | undefined
  readonly after: Row
}

const wordsOf = ({ content }: PastRow): string =>
  typeof content === "string" ? contentPlainText(readStoredContent(content)) : ""

/** The text of a line. A picture or a file is told by its props. */
export const textOfLine = (row: PastRow): string =>
  (isUnitKind(row.kind as string | null) ? String(row.props ?? "") : "") + wordsOf(row)

/** The length of compared pieces, in characters: long enough to stand only once in most lines. */
const pieceLength = 6

/** Longer changes, in characters, aren't compared piece by piece, since other requests would have to wait. */
const longText = 20_000

/** How much of the new texts is searched for such pieces, in characters. */
const mostSearched = 1_000_000

/** The pieces of `text` that are missing in `next`. An edit can change several places of a line. */
const lostPieces = (text: string, next: string): readonly string[] => {
  const shorter = Math.min(text.length, next.length)
  let start = 0
  while (start < shorter && text[start] === next[start]) start++
  let end = 0
  while (end < shorter - start && text.at(-1 - end) === next.at(-1 - end)) end++
  const old = text.slice(start, text.length - end)
  const now = next.slice(start, next.length - end)
  if (Math.max(old.length, now.length) > longText) return [old]

  const there = new Set<string>()
  for (let at = 0; at < now.length; at++) there.add(now.slice(at, at + pieceLength))
  const lost: string[] = []
  let from = 0
  for (let at = 0; at <= old.length; at++) {
    if (at < old.length && !there.has(old.slice(at, at + pieceLength))) continue
    if (at > from) lost.push(old.slice(from, at))
    from = at + pieceLength
  }
  return lost
}

const isThere = (row: Row): boolean => (row.deleted_at ?? null) === null

/** The pieces of text that the line had and that are gone with the change. */
const takenPieces = (line: PastRow, after: Row): readonly string[] =>
  isThere(after) ? lostPieces(wordsOf(line), wordsOf(after)) : [textOfLine(line)]

const bytesOf = (pieces: readonly string[]): number =>
  pieces.reduce((sum, piece) => sum + Buffer.byteLength(piece), 0)

/**
 * The fullest state of lines from which text is taken away bit by bit, as with the backspace key, and the
 * point that has brought it.
 */
const fullestLines = perStore(
  () => new Map<string, { readonly line: Row; readonly point: number }>(),
)

/** How many lines of all accounts are remembered, and how long one may be, in characters. */
const mostFullest = { lines: 500, length: 50_000 }

/** Whether the line has hardly any text that the earlier state lacks. */
const isRestOf = (line: Row, earlier: Row): boolean =>
  bytesOf(lostPieces(wordsOf(line), wordsOf(earlier))) < shortSentence.bytes

/** The line as it was before text began to disappear from it. Remembers it if that goes on. */
const fullestOf = (store: Store, { before, after }: BlockChange, point: number): Row => {
  const fullest = fullestLines(store)
  const known = fullest.get(after.id)
  const line = known?.point === point && isRestOf(before!, known.line) ? known.line : before!
  fullest.delete(after.id)
  const length = String(line.content).length + String(line.props).length
  const isShorter = isThere(after) && wordsOf(after).length < wordsOf(line).length
  if (isShorter && length <= mostFullest.length) {
    fullest.set(after.id, { line, point })
    if (fullest.size > mostFullest.lines) fullest.delete(fullest.keys().next().value!)
  }
  return line
}

const isSameText = ({ before, after }: BlockChange): boolean =>
  isThere(after) && before?.content === after.content

/**
 * Finds the objects that need a new point, because the changes take away much of the text that the last
 * point has brought. Returns the lines as this new point has to keep them, with that text.
 */
export function* findWithdrawnText(
  store: Store,
  author: HistoryAuthor,
  changes: readonly BlockChange[],
): Steps<ReadonlyMap<string, Row>> {
  const points = new Map<string, ReturnType<typeof openPointOf>>()
  /** By their objects. */
  const taken = new Map<string, { readonly lines: Row[]; bytes: number }>()
  let written: string | undefined
  /** Whether another line has the text now, as after two lines were joined. */
  function* isStillThere(text: string): Steps<boolean> {
    yield
    if (written === undefined) {
      const texts: string[] = []
      let length = 0
      for (const { after } of changes) {
        yield
        if (isThere(after)) length += texts[texts.push(textOfLine(after)) - 1]!.length
        if (length > mostSearched) break
      }
      written = texts.join("\n")
    }
    return containsText(written, text)
  }
  for (const change of changes) {
    const { before, after } = change
    if (!before || !isThere(before) || isSameText(change)) continue
    yield
    const objectId = String(before.object_id)
    if (!points.has(objectId)) points.set(objectId, openPointOf(store, author, objectId))
    const point = points.get(objectId)
    if (!point) continue
    const line = fullestOf(store, change, point.id)
    const past = point.is_start ? null : rowBeforePoint(store, point.id, before.id)
    // If the point has no earlier state of the row, it gets the present one, with the text.
    if (past === undefined) continue
    const kept = past === null ? "" : textOfLine(past)
    const pieces: string[] = []
    for (const piece of takenPieces(line, after)) {
      yield
      if (!piece.trim() || containsText(kept, piece)) continue
      if (!(yield* isStillThere(piece))) pieces.push(piece)
    }
    if (pieces.length === 0) continue
    const bytes = bytesOf(pieces)
    const isSentence =
      bytes >= shortSentence.bytes &&
      bytes >= bytesOf([wordsOf(line)]) * shortSentence.share &&
      Date.parse(author.now) - Date.parse(String(line.updated_at)) >= shortSentence.stoodMs
    const isLineGone = !isThere(after) && textOfLine(before).trim() !== ""
    const all = taken.get(objectId) ?? { lines: [], bytes: 0 }
    taken.set(objectId, all)
    all.lines.push({ ...before, ...pickColumns(line, textColumns) })
    all.bytes += isSentence || isLineGone ? shortText : bytes
  }
  const found = [...taken.values()].filter(({ bytes }) => bytes >= shortText)
  return new Map(found.flatMap(({ lines }) => lines.map(line => [line.id, line])))
}
