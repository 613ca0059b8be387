import type { LockContext } from "@powersync/common"
import { type BlockRow, keepEqualJsonText, msToIso, nowIso } from "#exchange/rowMappers.ts"
import { writableColumns } from "#exchange/syncedTables.ts"
import { resolveRedirect } from "#model/store/outlineState.ts"
import { bodySettled, loadBodyRows } from "../bodies/bodyDecisions.ts"
import {
  bodyStreamHasSynced,
  keepBodySubscribed,
  waitForBodies,
  waitForBody,
} from "../bodies/bodySubscriptions.ts"
import { markQuietTransaction, uploadQueueMaxId } from "../schema/transactionMarks.ts"
import { currentSpaceId, isUnconfirmedNote, syncDatabase } from "../sync/syncDatabase.ts"
import {
  type BlockWrites,
  findUnseenChanges,
  keepUnseenChange,
  lateBlockWrites,
  uploadSeenVersions,
} from "./blockEdits.ts"
import { blockDataColumns } from "./blockVersions.ts"
import { queueOvertaken } from "./editBases.ts"
import { withPresentLinks } from "./mergedLinks.ts"
import { redirectToOwnLines } from "./ownLines.ts"
import { takeTurn, type WriteArgs, writeTransaction } from "./requestQueue.ts"
import { idList, inIds, readBlockRows, readRedirects } from "./rowReads.ts"
import { rememberTexts } from "./writtenTexts.ts"

// Reading

interface ObjectArgs {
  readonly objectId: string
}

export const readBlocks = async ({ objectId }: ObjectArgs): Promise<{ rows: BlockRow[] }> => ({
  rows: await readBlockRows("b.object_id = ?", [objectId]),
})

export const loadBlocks = ({
  objectId,
}: ObjectArgs): Promise<{ rows: readonly BlockRow[]; bodyUnknown: boolean }> =>
  loadBodyRows(
    () => takeTurn(async () => (await readBlocks({ objectId })).rows),
    () => waitForBody(objectId),
    () => isUnconfirmedNote(objectId),
  )

/** Most texts are here within this time. An empty line stands in for later ones, below a notice. */
const urgentWaitMs = 2000

/**
 * What somebody sees of a note: the note itself, the note inside something else, as an embed or a
 * preview, or a line of it in a list of hits.
 */
export type NoteUse = "opened" | "embedded" | "line"

/**
 * Waits for the body of a note that somebody is about to see: ahead of other downloads, but not for
 * long. For a line in a list nothing is fetched, since long lists would fetch most of a library.
 */
export const waitBody = async ({
  objectId,
  use = "opened",
}: ObjectArgs & { readonly use?: NoteUse }): Promise<{
  bodyUnknown: boolean
  cached: boolean
}> => {
  const follow = async () => {
    if (use === "line") return false
    return waitForBody(objectId, { urgent: true, opened: use === "opened", waitMs: urgentWaitMs })
  }
  if (bodyStreamHasSynced(objectId)) {
    // The body is here, so the note is read first and followed afterwards.
    setTimeout(() => follow().catch(() => {}))
    return { bodyUnknown: false, cached: true }
  }
  let cached: boolean | null = null
  const readRows = async () => {
    const rows = await syncDatabase.getAll("SELECT 1 FROM blocks WHERE object_id = ? LIMIT 1", [
      objectId,
    ])
    cached ??= rows.length > 0
    return rows
  }
  const { bodyUnknown } = await loadBodyRows(readRows, follow, () => isUnconfirmedNote(objectId))
  return { bodyUnknown, cached: cached ?? false }
}

export const settleBody = async ({ objectId }: ObjectArgs): Promise<{ settled: boolean }> => ({
  settled: await bodySettled(
    () => waitForBody(objectId).catch(() => false),
    () => isUnconfirmedNote(objectId),
  ),
})

export const keepBody = async ({
  objectId,
  opened,
}: ObjectArgs & { readonly opened?: boolean }) => {
  keepBodySubscribed(objectId, { opened })
  return {}
}

interface PlacedBlock {
  readonly id: string
  readonly objectId: string
}

/** The notes in which the blocks lie, for those whose references have arrived on this device. */
export const placesOfBlocks = (ids: readonly string[]): Promise<PlacedBlock[]> =>
  syncDatabase.getAll<PlacedBlock>(
    `SELECT DISTINCT target_id AS id, target_object_id AS objectId FROM refs
    WHERE target_type = 'block' AND target_id ${inIds} AND target_object_id IS NOT NULL`,
    [idList(ids)],
  )

/**
 * The blocks with these ids. If some aren't on the device, the notes that should hold them are
 * fetched; `pending` are the blocks whose note could not be fetched.
 */
export const getBlocks = async ({
  ids,
}: {
  ids: readonly string[]
}): Promise<{ rows: BlockRow[]; pending?: PlacedBlock[] }> => {
  if (ids.length === 0) return { rows: [] }
  const read = () => takeTurn(() => readBlockRows(`b.id ${inIds}`, [idList(ids)]))
  const rows = await read()
  const found = new Set(rows.map(({ id }) => id))
  const missing = ids.filter(id => !found.has(id))
  if (missing.length === 0) return { rows }
  const places = await placesOfBlocks(missing)
  if (places.length === 0) return { rows }
  await waitForBodies(places.map(({ objectId }) => objectId))
  const later = await read()
  const here = new Set(later.map(({ id }) => id))
  const pending = places.filter(
    ({ id, objectId }) => !here.has(id) && !bodyStreamHasSynced(objectId),
  )
  return { rows: later, ...(pending.length && { pending }) }
}

// Writing

const times = ["created_at", "updated_at"]
const insertedColumns = ["id", ...writableColumns("blocks"), "collapsed", "version", ...times]

/**
 * All rows travel as one JSON parameter: in the browser that takes half the time of one call per
 * row.
 */
const insertStatement = `INSERT INTO blocks (${insertedColumns.join(", ")})
  SELECT ${insertedColumns.map((_, index) => `value ->> ${index}`).join(", ")}
  FROM json_each(?) WHERE true`

const insertedValues = (rows: readonly BlockRow[]): string =>
  JSON.stringify(
    rows.map(row => {
      const values: Readonly<Record<string, unknown>> = {
        ...row,
        space_id: currentSpaceId(),
        version: 0,
        created_at: msToIso(row.created_at),
        updated_at: msToIso(row.last_updated),
      }
      return insertedColumns.map(column => values[column])
    }),
  )

/** A text block from the server can have no kind, and keeps it so. */
const updatedKind = "iif(kind IS NULL AND excluded.kind = 'text', NULL, excluded.kind)"
const updates = blockDataColumns.map(
  column => `${column} = ${column === "kind" ? updatedKind : `excluded.${column}`}`,
)

/** Blocks that exist already stay as they are. */
export const insertBlocks = async (tx: LockContext, rows: readonly BlockRow[]) => {
  await tx.execute(`${insertStatement} ON CONFLICT (id) DO NOTHING`, [insertedValues(rows)])
}

/**
 * Where the new text only spells the same JSON differently, the stored text is kept. Otherwise a
 * moved block would upload its whole text.
 */
const withStoredTexts = async (tx: LockContext, rows: readonly BlockRow[]) => {
  const stored = await tx.getAll<Pick<BlockRow, "id" | "content" | "props">>(
    `SELECT id, content, props FROM blocks WHERE id ${inIds}`,
    [idList(rows.map(({ id }) => id))],
  )
  const storedById = new Map(stored.map(row => [row.id, row]))
  return rows.map(row => {
    const old = storedById.get(row.id)
    if (!old || (old.content === row.content && old.props === row.props)) return row
    return {
      ...row,
      content: keepEqualJsonText(old.content, row.content),
      props: keepEqualJsonText(old.props, row.props),
    }
  })
}

/**
 * Inserts the blocks, or updates them except for their times; with `updated` also the time of the
 * last change.
 */
export const upsertBlocks = async (
  tx: LockContext,
  rows: readonly BlockRow[],
  { updated = false }: { readonly updated?: boolean } = {},
) => {
  await tx.execute(
    `${insertStatement}
    ON CONFLICT (id) DO UPDATE SET ${updates.join(", ")}${updated ? ", updated_at = excluded.updated_at" : ""}`,
    [insertedValues(await withStoredTexts(tx, rows))],
  )
  // A block that was folded when it was deleted would come back folded.
  const unfolded = rows.filter(({ collapsed }) => !collapsed).map(({ id }) => id)
  await tx.execute(`UPDATE blocks SET collapsed = 0 WHERE collapsed = 1 AND id ${inIds}`, [
    idList(unfolded),
  ])
}

/** `quiet` writes weren't made by the user: the object's time of change stays. */
export const apply = ({
  objectId,
  upserts,
  deletes,
  quiet = false,
  seen,
  others = [],
  late,
}: {
  readonly objectId: string
  readonly deletes: readonly string[]
  /** Other objects that lose blocks, or whose blocks are among the upserts as well. */
  readonly others?: BlockWrites["objects"]
  readonly quiet?: boolean
} & Pick<BlockWrites, "upserts" | "seen"> &
  WriteArgs): Promise<{ written: number }> =>
  writeTransaction(async tx => {
    const objects = [{ objectId, deletes }, ...others]
    const followed = await redirectToOwnLines(tx, { upserts, seen, objects })
    const asked = await withPresentLinks(tx, followed)
    if (late === undefined) return writeBlocks(tx, asked, quiet)
    const { overtaken, ...left } = await lateBlockWrites(tx, asked)
    for (const edit of overtaken) await queueOvertaken(tx, edit)
    return writeBlocks(tx, left, quiet)
  })

const writeBlocks = async (
  tx: LockContext,
  { upserts, seen, objects }: BlockWrites,
  quiet: boolean,
): Promise<{ written: number }> => {
  const written = upserts.length + objects.reduce((sum, { deletes }) => sum + deletes.length, 0)
  if (written === 0) return { written }
  const unseen = seen ? await findUnseenChanges(tx, upserts, seen) : new Map()
  const maxIdBefore = await uploadQueueMaxId(tx)
  const blocks = upserts.map(row => keepUnseenChange(row, unseen.get(row.id)))
  const rows = blocks.map(({ row }) => row)
  if (rows.length > 0) await upsertBlocks(tx, rows)
  await rememberTexts(tx, rows, seen ?? [])
  for (const { objectId, deletes } of objects) {
    if (deletes.length === 0) continue
    // Only blocks that are still in this object are deleted, not those that moved to another one
    // since. After a merge the same lines are in the object that this one went into.
    const merged = resolveRedirect(objectId, await readRedirects(tx))
    await tx.execute(`DELETE FROM blocks WHERE id ${inIds} AND object_id IN (?, ?)`, [
      idList(deletes),
      objectId,
      merged,
    ])
  }
  await uploadSeenVersions(tx, unseen, blocks, maxIdBefore)
  if (quiet) await markQuietTransaction(tx, maxIdBefore)
  else {
    const ids = idList(objects.map(({ objectId }) => objectId))
    await tx.execute(`UPDATE objects SET updated_at = ? WHERE id ${inIds}`, [nowIso(), ids])
  }
  return { written }
}

/** Writes the first blocks of an object, unless it has some already. */
export const seedBody = ({
  objectId,
  blocks,
}: {
  objectId: string
  blocks: readonly BlockRow[]
}): Promise<{ written: boolean }> =>
  writeTransaction(async tx => {
    const exists = "SELECT 1 FROM blocks WHERE object_id = ? LIMIT 1"
    if (await tx.getOptional(exists, [objectId])) return { written: false }
    const maxIdBefore = await uploadQueueMaxId(tx)
    await insertBlocks(tx, blocks)
    await markQuietTransaction(tx, maxIdBefore)
    return { written: true }
  })
