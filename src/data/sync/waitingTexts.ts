/**
 * Each second of typing is saved, and waits for the server as a transaction of its own: an hour offline
 * leaves thousands. Before they are sent, those that only go on writing in one line become one.
 */
import type { LockContext } from "@powersync/common"
import { sameValue } from "#shared/lib/sameValue.ts"
import { uploadQueueTable } from "../schema/transactionMarks.ts"
import type { SyncDatabase } from "./syncDatabase.ts"

interface WaitingRow {
  readonly id: number
  readonly tx_id: number
  /** Null for changes that are never joined. */
  readonly data: string | null
}

interface LineEdit {
  readonly id: string
  readonly data: Readonly<Record<string, unknown>> & {
    readonly content: string
    readonly __before: Readonly<Record<string, unknown>> & { readonly content: string }
  }
}

/** A transaction that only changes the text of a line, with its id in the queue. */
interface Writing {
  readonly queueId: number
  readonly edit: LineEdit
}

const readWriting = ({ id, data }: WaitingRow): Writing | null => {
  if (data === null) return null
  const edit: LineEdit = JSON.parse(data)
  const { content, __before: before, base_version: _, ...others } = edit.data
  const isText = typeof content === "string" && typeof before?.content === "string"
  return isText && Object.keys(others).length === 0 ? { queueId: id, edit } : null
}

/** Whether the text was written in the line as the last edit has left it. */
const goesOn = ({ edit: last }: Writing, { edit: next }: Writing): boolean =>
  last.id === next.id &&
  last.data.base_version === next.data.base_version &&
  sameValue({ ...last.data.__before, content: last.data.content }, next.data.__before)

/** How many characters of the text are gone in the next one. */
const lostLength = (text: string, next: string): number => {
  const shorter = Math.min(text.length, next.length)
  let start = 0
  while (start < shorter && text[start] === next[start]) start++
  let end = 0
  while (end < shorter - start && text.at(-1 - end) === next.at(-1 - end)) end++
  return text.length - start - end
}

/** In characters. The history on the server keeps longer text that was deleted, so it must see that text. */
const shortText = 10

/** Transactions that go on writing in one line. */
interface Run {
  /** The text before them. */
  readonly start: string
  readonly queueIds: number[]
  /** The last one from which hardly any text was deleted since. */
  full: Writing
  last: Writing
}

/** Finds the transactions that others make needless. They must be given in their order. */
export const createJoiner = () => {
  let run: Run | null = null
  const removed: number[] = []
  const changed: [data: string, queueId: number][] = []

  const keep = ({ start, queueIds }: Run, { queueId, edit }: Writing) => {
    removed.push(...queueIds.filter(id => id !== queueId))
    const { __before: before } = edit.data
    if (before.content === start) return
    const data = { ...edit.data, __before: { ...before, content: start } }
    changed.push([JSON.stringify({ ...edit, data }), queueId])
  }
  const begin = (start: string, writing: Writing): Run => ({
    start,
    queueIds: [writing.queueId],
    full: writing,
    last: writing,
  })
  return {
    add: (next: Writing | null) => {
      if (!run || !next || !goesOn(run.last, next)) {
        if (run) keep(run, run.last)
        run = next && begin(next.edit.data.__before.content, next)
        return
      }
      const { content: full } = run.full.edit.data
      const { content } = next.edit.data
      if (lostLength(full, content) >= shortText) {
        keep(run, run.full)
        run = begin(full, next)
        return
      }
      run.queueIds.push(next.queueId)
      run.last = next
      if (content.length >= full.length) run.full = next
    },
    end: () => {
      if (run) keep(run, run.last)
      run = null
      return { removed, changed }
    },
  }
}

const joinedKey = "joined_tx"
const joinedTx = `ifnull((SELECT CAST(value AS INTEGER) FROM local_meta WHERE key = '${joinedKey}'), 0)`

/** From now on the waiting transactions stay as they are. */
export const endJoining = (tx: Pick<LockContext, "execute">) =>
  tx.execute(
    `INSERT OR REPLACE INTO local_meta (key, value)
    SELECT '${joinedKey}', max(ifnull(max(tx_id), 0), ${joinedTx}) FROM ${uploadQueueTable}`,
  )

/** Bounds the memory for long lines: so many rows are read at once, and none with more characters. */
const rowsAtOnce = 100
const mostCharacters = 200_000

/**
 * Joins the waiting texts, and returns the last transaction that was looked at. Up to there the queue no
 * longer changes: it can have been sent by a page that was closed before the answer, and the server only
 * recognizes the same transactions. For the same reason the first one stays as it is.
 */
export const joinWaitingTexts = (database: SyncDatabase): Promise<number> =>
  database.writeTransaction(async tx => {
    const { first, last, joined } = await tx.get<Record<"first" | "last" | "joined", number>>(
      `SELECT (SELECT tx_id FROM ${uploadQueueTable} ORDER BY id LIMIT 1) AS first,
        (SELECT max(tx_id) FROM ${uploadQueueTable}) AS last,
        ${joinedTx} AS joined`,
    )
    const joiner = createJoiner()
    // Held back until the next row tells whether it belongs to the same transaction.
    let held: WaitingRow | undefined
    let isShared = false
    const addHeld = (next?: WaitingRow) => {
      const sharesNext = held !== undefined && held.tx_id === next?.tx_id
      if (held) joiner.add(isShared || sharesNext ? null : readWriting(held))
      isShared = sharesNext
      held = next
    }
    let rows: WaitingRow[]
    do {
      rows = await tx.getAll<WaitingRow>(
        `SELECT id, tx_id, iif(data ->> 'op' = 'PATCH' AND data ->> 'type' = 'blocks'
            AND length(data) < ${mostCharacters} AND tx_id NOT IN (
              SELECT tx_id FROM local_atomic_tx UNION ALL SELECT tx_id FROM local_quiet_tx
            ), data, NULL) AS data
        FROM ${uploadQueueTable} WHERE id > ? AND tx_id > ? ORDER BY id LIMIT ${rowsAtOnce}`,
        [held?.id ?? 0, Math.max(first, joined)],
      )
      for (const row of rows) addHeld(row)
    } while (rows.length === rowsAtOnce)
    addHeld()
    const { removed, changed } = joiner.end()
    await tx.execute(
      `DELETE FROM ${uploadQueueTable} WHERE id IN (SELECT value FROM json_each(?))`,
      [JSON.stringify(removed)],
    )
    await tx.execute(
      `UPDATE ${uploadQueueTable} SET data = change.value ->> 0 FROM json_each(?) AS change
      WHERE ${uploadQueueTable}.id = change.value ->> 1`,
      [JSON.stringify(changed)],
    )
    await endJoining(tx)
    return last
  })
