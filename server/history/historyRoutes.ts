/*
 * Answers requests about a note's past: the list of its versions, one version as JSON and the
 * return to it, and also showing, using or dropping its conflicts. Both listings run through
 * `answerInTurn` and take breaks between their items or pieces, while the snapshot and the changes
 * that write to the note are generators handed to `commitWithRoom`. A version is named by its
 * time, which `requirePoint` turns into the id of a point before the note's past is put together.
 * Refusals are thrown as HTTP failures from within these steps.
 */
import type { HistoryPoint } from "#exchange/historyPoint.ts"
import { historyRetentionDays } from "#exchange/serverTerms.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { commitWithRoom, needRoom, type Steps } from "../fairness/groupCommit.ts"
import type { Room } from "../fairness/memoryBudget.ts"
import { ownerOf } from "../fairness/owners.ts"
import { answerInTurn, type TakeBreak } from "../fairness/turns.ts"
import type { Route, SignedInExchange } from "../http/exchange.ts"
import { readJson } from "../http/readBody.ts"
import { failure, HttpError, json, jsonText } from "../http/reply.ts"
import type { Row } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { type Conflict, conflictsOf, dropConflict, readConflict } from "../upload/conflicts.ts"
import { isRowThere, isSet } from "../upload/uploadSession.ts"
import type { PastRow } from "./historyPoints.ts"
import {
  betweenVersions,
  historyPoints,
  noteAfterPoint,
  pointAt,
  restoreNote,
  takeConflict,
} from "./pastNotes.ts"

/** The router has checked that the note belongs to the account. */
const noteId = ({ params }: SignedInExchange): string => params.id!

const requirePoint = (exchange: SignedInExchange, at: unknown): number => {
  const time = typeof at === "string" ? Date.parse(at) : NaN
  if (Number.isNaN(time)) throw failure(400, "invalid_request")
  // The query compares times as text, so every spelling has to become the stored one first:
  // 12:00+02:00 is looked up as 10:00:00.000Z. NaN must be refused before this, as `toISOString`
  // throws on it.
  const point = pointAt(exchange.store, noteId(exchange), new Date(time).toISOString())
  if (point === null) {
    throw new HttpError(json({ error: "too_old", days: historyRetentionDays }, 410))
  }
  return point
}

/** A note in the trash must be restored from there first. */
const requireLive = (exchange: SignedInExchange): void => {
  const note = exchange.store.readRow("objects", noteId(exchange))
  if (isSet(note?.deleted_at)) throw failure(409, "in_trash")
}

/**
 * Anything but a string, such as a null column, gives null, so that callers can fall back with
 * `??`.
 */
const parsed = (text: unknown): unknown => (typeof text === "string" ? JSON.parse(text) : null)

/** Devices know text blocks by a missing kind. */
const kindOf = (kind: unknown) => (kind && kind !== "text" ? { kind } : {})

/**
 * The id comes from the key of the map, since rows kept by the history don't hold one. The map has
 * no order that matters to a reader: `parentId` and `sortKey` tell where a block belongs.
 */
const blockOf = ([id, block]: readonly [string, PastRow]) => ({
  id,
  parentId: block.parent_id,
  part: block.part ?? "notes",
  sortKey: block.sort_key,
  content: parsed(block.content) ?? [],
  ...kindOf(block.kind),
})

const textOf = (block: Row) => ({ content: parsed(block.content) ?? [], ...kindOf(block.kind) })

const conflictView = (store: Store, { id, objectId, rowId, at, changes }: Conflict) => {
  const object = store.readRow("objects", objectId)
  const block = store.readRow("blocks", rowId)
  // Without such a block in the note's space, the conflict is shown as one of the title and
  // properties.
  if (!block || block.space_id !== object?.space_id) {
    const { title = object?.title, properties = {} } = changes
    return { target: "object", id, at, title, properties }
  }
  // The changes are laid over the present block, so a conflict that holds only `content` still
  // gets the present kind. `current` is left out when the block is no longer there.
  return {
    target: "block",
    id,
    at,
    ...textOf({ ...block, ...(changes as Partial<Row>), id: rowId }),
    ...(isRowThere(block) && { current: textOf(block) }),
  }
}

/** In characters. Further conflicts are listed once the latest ones are settled. */
const mostConflicts = 4_000_000

/** As many conflicts as fit into an answer, together with the present texts. */
const conflictTexts = async (
  store: Store,
  objectId: string,
  takeBreak: TakeBreak,
  room: Room,
): Promise<readonly string[]> => {
  const texts: string[] = []
  let characters = 0
  for (const conflict of conflictsOf(store, objectId)) {
    await takeBreak()
    const text = JSON.stringify(conflictView(store, conflict))
    room.need(text.length)
    characters += text.length
    // The first text always goes out, however long, or a single huge conflict could never be
    // settled. After that the limit holds: with texts of 3 and 2 million characters, the sum of 5
    // million leaves out the second.
    if (texts.length > 0 && characters > mostConflicts) break
    texts.push(text)
  }
  return texts
}

/** Far more than somebody who writes all day leaves in the time for which versions are kept. */
const mostPoints = 10_000

const listPoints = async (
  store: Store,
  objectId: string,
  takeBreak: TakeBreak,
): Promise<readonly HistoryPoint[]> => {
  const points: HistoryPoint[] = []
  let piece = historyPoints(store, objectId)
  // A piece has at most 1000 points, so 2300 points take three pieces, and a fourth, empty one
  // ends the loop.
  while (piece.length > 0 && points.length < mostPoints) {
    for (const { at, kind, blocks, object } of piece) {
      points.push({ at, kind, blocks, object: object === 1 })
    }
    await takeBreak()
    // Goes on below the last id and not by an offset, so points added during the break neither
    // shift the list nor appear twice.
    piece = historyPoints(store, objectId, piece.at(-1)!.id)
  }
  return points
}

/** In characters. */
const longestPiece = 100_000

/** The note after a point of its history, as JSON. It is written in steps, as notes can be long. */
function* snapshot(exchange: SignedInExchange): Steps<Buffer> {
  const { store, url } = exchange
  const objectId = noteId(exchange)
  const point = requirePoint(exchange, url.searchParams.get("at"))
  const { object, blocks } = yield* noteAfterPoint(store, objectId, point)
  const { title, properties } = object
  // Properties are stored as JSON text. Unless parsed here, they would arrive as a string within
  // the JSON.
  const head = JSON.stringify({ title, properties: parsed(properties) })
  const pieces: Buffer[] = []
  // Joined before they are encoded: a hundred thousand short pieces take as long as a long text.
  let text = `{"object":${head},"blocks":[`
  // Stays a comma once the first block is written, even when `text` is emptied, so the next piece
  // begins with the comma that it needs.
  let separator = ""
  for (const block of blocks) {
    yield
    text += separator + JSON.stringify(blockOf(block))
    separator = ","
    if (text.length < longestPiece) continue
    // Cut only between whole blocks, so no character is split by the encoding. The limit counts
    // characters, but the room is counted in bytes.
    const piece = Buffer.from(text)
    // Once as a piece, and once in the whole.
    needRoom(2 * piece.length)
    pieces.push(piece)
    text = ""
  }
  // The rest may be empty, and then only the closing brackets are added. A note without blocks
  // ends as `"blocks":[]}`.
  return Buffer.concat([...pieces, Buffer.from(`${text}]}`)])
}

function* restoration(exchange: SignedInExchange, at: unknown) {
  const { store, account } = exchange
  const id = noteId(exchange)
  const point = requirePoint(exchange, at)
  requireLive(exchange)
  // `restoreNote` is a generator and does nothing when called here. `betweenVersions` therefore
  // reads the time of the latest version before the restoring adds its own.
  return yield* betweenVersions(store, id, restoreNote(store, account, id, point))
}

const requireConflict = (exchange: SignedInExchange): Conflict => {
  const { store, params } = exchange
  const conflict = readConflict(store, params.conflict!)
  // A conflict that doesn't exist and one of another note get the same answer.
  if (conflict?.objectId !== noteId(exchange)) throw failure(404, "not_found")
  return conflict
}

function* settlement(exchange: SignedInExchange) {
  const { store, account } = exchange
  const conflict = requireConflict(exchange)
  requireLive(exchange)
  // The conflict is dropped only after its values have been settled, so one that is refused stays
  // in the list. The answer holds just the two times, as `takeConflict` returns nothing.
  return yield* betweenVersions(store, noteId(exchange), takeConflict(store, account, conflict))
}

const note = { id: "objects" } as const

/** The handler itself looks for the conflict, among those of the note. */
const ofNote = { ...note, target: null, conflict: null } as const

export const historyRoutes: readonly Route[] = [
  {
    method: "GET",
    path: "/api/objects/:id/history",
    names: note,
    handle: exchange =>
      answerInTurn(ownerOf(exchange.store, exchange.account.id), "history", async takeBreak => {
        const points = await listPoints(exchange.store, noteId(exchange), takeBreak)
        return json({ points })
      }),
  },
  {
    method: "GET",
    path: "/api/objects/:id/history/snapshot",
    names: note,
    handle: async exchange => {
      const { store, account } = exchange
      // Takes its turn among the account's writes, so that none of them changes the note halfway.
      const begin = () => snapshot(exchange)
      // The snapshot is JSON already, and `json` would encode it a second time.
      return jsonText(await commitWithRoom(store, account.id, begin, "reading"))
    },
  },
  {
    method: "POST",
    path: "/api/objects/:id/history/restore",
    names: note,
    handle: async exchange => {
      // Read before the commit is asked for, so the account's writes don't wait for a slow
      // request.
      const body = await readJson(exchange.request)
      const { store, account } = exchange
      // A body that is no record gives null, which `requirePoint` refuses with 400.
      const begin = () => restoration(exchange, isRecord(body) ? body.at : null)
      return json(await commitWithRoom(store, account.id, begin))
    },
  },
  {
    method: "GET",
    path: "/api/objects/:id/conflicts",
    names: note,
    handle: exchange =>
      answerInTurn(
        ownerOf(exchange.store, exchange.account.id),
        "conflicts",
        async (takeBreak, room) => {
          const texts = await conflictTexts(exchange.store, noteId(exchange), takeBreak, room)
          return jsonText(`{"conflicts":[${texts.join(",")}]}`)
        },
      ),
  },
  {
    method: "POST",
    path: "/api/objects/:id/conflicts/:target/:conflict/use",
    names: ofNote,
    handle: async exchange => {
      const { store, account } = exchange
      return json(await commitWithRoom(store, account.id, () => settlement(exchange)))
    },
  },
  {
    method: "DELETE",
    path: "/api/objects/:id/conflicts/:target/:conflict",
    names: ofNote,
    handle: exchange => {
      // The lookup comes first, so only a conflict of this note can be dropped. The note itself
      // isn't changed, and this works for one in the trash, too.
      dropConflict(exchange.store, requireConflict(exchange).id)
      return json({})
    },
  },
]
