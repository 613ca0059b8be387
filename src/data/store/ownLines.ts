/**
 * Two devices may begin to write in the same empty line without knowing of each other. The server
 * takes the text of the first. The second device moves its own words into a new line beside it, and
 * pages that still show the old line follow them there.
 */
import type { LockContext } from "@powersync/common"
import type { BlockRow } from "#exchange/rowMappers.ts"
import { syncedTables } from "#exchange/syncedTables.ts"
import { isUnitKind } from "#model/blocks/blockKinds.ts"
import { jitterKey, keyBetween, keyOfMoment, keyRightBefore } from "#model/blocks/orderKeys.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { uploadQueueMaxId, uploadQueueTable } from "../schema/transactionMarks.ts"
import type { SyncDatabase } from "../sync/syncDatabase.ts"
import type { BlockWrites } from "./blockEdits.ts"
import { idList, inIds } from "./rowReads.ts"
import { rememberTexts } from "./writtenTexts.ts"

const { columns } = syncedTables.blocks

type Row = Readonly<Record<string, unknown>>

const sameText = (a: unknown, b: unknown): boolean =>
  a === b || sameValue(parseJsonText(String(a)), parseJsonText(String(b)))

const empty = "[]"

interface OwnWords {
  /**
   * The line with the edits that this device has queued for it; null when its last one deletes the
   * line.
   */
  readonly written: Row | null
  readonly text: unknown
  /** The ids of these edits in the upload queue. */
  readonly edits: readonly number[]
}

/**
 * Collects the queued edits of a line up to the first one that was made from another text: from
 * there on they edit what the others wrote.
 */
const queuedWords = async (tx: LockContext, lineId: unknown): Promise<OwnWords> => {
  const queued = await tx.getAll<{ id: number; data: string }>(
    `SELECT id, data FROM ${uploadQueueTable}
    WHERE data ->> 'type' = 'blocks' AND data ->> 'id' = ? ORDER BY id`,
    [lineId],
  )
  let written: Row | null = null
  let text: unknown = empty
  const edits: number[] = []
  for (const { id, data } of queued) {
    const edit = JSON.parse(data)
    const { __before: before, base_version: _, ...values } = edit.data ?? {}
    if (before?.content !== undefined && !sameText(before.content, text)) break
    written = edit.op === "DELETE" ? null : { ...(written ?? before), ...values }
    text = written?.content ?? text
    edits.push(id)
  }
  return { written, text, edits }
}

/**
 * The sort key for a line right after the given one. At the end of a list it is the key of this
 * moment, so that it comes after everything that the others have gone on to write there.
 */
const keyBeside = async (tx: LockContext, line: Row): Promise<string> => {
  const key = String(line.sort_key)
  const { next } = await tx.get<{ next: string | null }>(
    `SELECT min(sort_key) AS next FROM blocks
    WHERE object_id = ? AND part IS ? AND parent_id IS ? AND sort_key > ?`,
    [line.object_id, line.part, line.parent_id, key],
  )
  if (next === null) return keyOfMoment(Date.now())
  return keyRightBefore(next, key) ?? jitterKey(keyBetween(key, next) ?? key, next)
}

const addLine = async (tx: LockContext, line: Row): Promise<string> => {
  const id = crypto.randomUUID()
  await tx.execute(
    `INSERT INTO blocks (id, ${columns.join(", ")}) VALUES (?${", ?".repeat(columns.length)})`,
    [id, ...columns.map(name => line[name] ?? null)],
  )
  return id
}

/** Writes the line as the server has it, without queueing that for the server. */
const showTaken = async (tx: LockContext, taken: Row): Promise<void> => {
  const maxIdBefore = await uploadQueueMaxId(tx)
  const changes = columns.map(name => `${name} = ?`).join(", ")
  await tx.execute(`UPDATE blocks SET ${changes} WHERE id = ?`, [
    ...columns.map(name => taken[name] ?? null),
    taken.id,
  ])
  await tx.execute(`DELETE FROM ${uploadQueueTable} WHERE id > ?`, [maxIdBefore])
}

const leaveLine = async (tx: LockContext, taken: Row): Promise<void> => {
  const { written, text, edits } = await queuedWords(tx, taken.id)
  const stored = await tx.getOptional<Row>("SELECT content FROM blocks WHERE id = ?", [taken.id])
  await tx.execute(`DELETE FROM ${uploadQueueTable} WHERE id ${inIds}`, [JSON.stringify(edits)])
  // Words that came late are only in the queue: the row already has the text of the others.
  const isShown = stored !== null && sameText(stored.content, text)
  if (isShown) await showTaken(tx, taken)
  if (!written || (sameText(text, empty) && !isUnitKind(written.kind as string | null))) return

  const line: Row = { ...taken, kind: null, props: null, version: 0, ...written }
  const own = await addLine(tx, { ...line, sort_key: await keyBeside(tx, line) })
  // Each tab may have written a part of the words, and show the new line with only these.
  await rememberTexts(
    tx,
    [{ id: own, content: String(line.content) }],
    [{ id: own, content: empty }],
  )
  if (!isShown) return
  await tx.execute(
    "INSERT INTO local_own_words (own_id, line_id, content, props) VALUES (?, ?, ?, ?)",
    [own, taken.id, line.content ?? null, line.props ?? null],
  )
  // Lines that this device has put under the old line belong to its own words, and move with them.
  await tx.execute(
    `UPDATE blocks SET parent_id = ? WHERE parent_id = ? AND id IN (
      SELECT data ->> 'id' FROM ${uploadQueueTable} WHERE data -> 'data' ->> 'parent_id' = ?)`,
    [own, taken.id, taken.id],
  )
}

/**
 * Handles the answer to an upload, which names the lines that others had begun before. False when
 * there are none.
 */
export const moveWordsFromTakenLines = async (
  database: SyncDatabase,
  answer: unknown,
): Promise<boolean> => {
  const taken = isRecord(answer) && Array.isArray(answer.taken) ? answer.taken.filter(isRecord) : []
  if (!taken.length) return false
  await database.writeTransaction(async tx => {
    for (const row of taken) await leaveLine(tx, row)
  })
  return true
}

interface OwnLine extends Pick<BlockRow, "content" | "props"> {
  readonly line_id: string
  readonly own_id: string
}

/**
 * Redirects writes from pages that don't know yet that their words have moved to a line of their
 * own. `local_own_words` tells which words these were, even when the note has left the device by
 * now.
 */
export const redirectToOwnLines = async (
  tx: LockContext,
  writes: BlockWrites,
): Promise<BlockWrites> => {
  const { seen = [], upserts, objects } = writes
  const ownLines = await tx.getAll<OwnLine>(
    `WITH own AS (
      SELECT line_id, own_id, iif(id IS NULL, words.content, blocks.content) AS content,
        iif(id IS NULL, words.props, blocks.props) AS props
      FROM local_own_words words LEFT JOIN blocks ON id = own_id WHERE line_id ${inIds}
    )
    SELECT own.* FROM own LEFT JOIN blocks line ON line.id = line_id
    WHERE line.content IS NOT own.content OR line.props IS NOT own.props`,
    [idList(seen.map(({ id }) => id))],
  )
  const seenById = new Map(seen.map(row => [row.id, row]))
  const followed = ownLines.filter(({ line_id, content, props }) => {
    const row = seenById.get(line_id)
    return sameText(row?.content, content) && sameText(row?.props, props)
  })
  if (!followed.length) return writes
  const written = new Set(upserts.map(({ id }) => id))
  // If the page writes in the new line as well, it knows where its words are, and what it has in
  // the old line is a new text.
  const isKnown = ({ own_id }: OwnLine) => written.has(own_id)
  const rewritten = new Set(followed.filter(isKnown).map(({ line_id }) => line_id))
  const ownIds = new Map(followed.map(({ line_id, own_id }) => [line_id, own_id]))
  const ownId = (id: string) => (rewritten.has(id) ? id : (ownIds.get(id) ?? id))
  const follow = (row: BlockRow): BlockRow => ({
    ...row,
    id: ownId(row.id),
    parent_id: row.parent_id && ownId(row.parent_id),
  })
  for (const { id, content, props } of upserts) {
    if (ownId(id) === id) continue
    const sql = "UPDATE local_own_words SET content = ?, props = ? WHERE own_id = ?"
    await tx.execute(sql, [content, props, ownId(id)])
  }
  const kinds = new Map(upserts.map(({ id, kind }) => [id, kind]))
  const seenNow = (row: BlockRow): BlockRow => {
    if (!rewritten.has(row.id)) return follow(row)
    // The user saw a picture there, which has moved to the new line together with its kind.
    const kind = isUnitKind(row.kind) ? (kinds.get(row.id) ?? row.kind) : row.kind
    return { ...row, kind, content: empty, props: null }
  }
  return {
    upserts: upserts.map(follow),
    seen: seen.map(seenNow),
    objects: objects.map(({ objectId, deletes }) => ({
      objectId,
      deletes: deletes.filter(id => !rewritten.has(id)).map(ownId),
    })),
  }
}
