/**
 * A point of the history keeps the state before its edits. Text that is written and deleted again within
 * one point would be in no version, so a deletion of such text begins a new point.
 */
import { isUnitKind } from "#model/blocks/blockKinds.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import type { Row } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { type HistoryAuthor, openPointOf, type PastRow, rowBeforePoint } from "./journal.ts"

/** In characters. Shorter deletions within a line belong to the search for words and get no version. */
const shortText = 30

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

/** The pieces of `text` that are missing in `next`. An edit can change several places of a line. */
const lostPieces = (text: string, next: string): readonly string[] => {
  const shorter = Math.min(text.length, next.length)
  let start = 0
  while (start < shorter && text[start] === next[start]) start++
  let end = 0
  while (end < shorter - start && text.at(-1 - end) === next.at(-1 - end)) end++
  const old = text.slice(start, text.length - end)
  const now = next.slice(start, next.length - end)
  if (Math.max(old.length, now.length) > longText) return old.length > now.length ? [old] : []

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

const takenText = ({ before, after }: BlockChange): string => {
  if (!before || !isThere(before)) return ""
  if (!isThere(after)) return textOfLine(before)
  if (before.content === after.content) return ""
  const lost = lostPieces(wordsOf(before), wordsOf(after))
  const length = lost.reduce((sum, piece) => sum + piece.length, 0)
  return length < shortText ? "" : lost.reduce((a, b) => (b.length > a.length ? b : a))
}

/** The objects that need a new point, because the changes delete text that the last point has brought. */
export function* findWithdrawnText(
  store: Store,
  author: HistoryAuthor,
  changes: readonly BlockChange[],
): Steps<Set<string>> {
  const found = new Set<string>()
  const points = new Map<string, ReturnType<typeof openPointOf>>()
  let written: string | undefined
  /** Whether another line has the text now, as after two lines were joined. */
  const isStillThere = (text: string): boolean => {
    written ??= changes.flatMap(({ after }) => (isThere(after) ? textOfLine(after) : [])).join("\n")
    return written.includes(text)
  }
  for (const change of changes) {
    const objectId = String(change.before?.object_id)
    if (!change.before || found.has(objectId)) continue
    yield
    if (!points.has(objectId)) points.set(objectId, openPointOf(store, author, objectId))
    const point = points.get(objectId)
    const text = point && takenText(change)
    if (!text?.trim()) continue
    const past = point!.is_start ? null : rowBeforePoint(store, point!.id, change.before.id)
    // If the point has no earlier state of the row, it gets the present one, with the text.
    const isKept = past === undefined || (past !== null && textOfLine(past).includes(text))
    if (!isKept && !isStillThere(text)) found.add(objectId)
  }
  return found
}
