/** Brings the loaded outlines up to date with the database, around what the user is doing in them. */
import {
  type BlockTree,
  emptyTree,
  normalizePart,
  objectParts,
  parseTreeKey,
  treeKey,
} from "#model/blocks/block.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { diffMaps } from "#shared/lib/persistentMap.ts"
import { bodyStreamHasSynced } from "../bodies/bodySubscriptions.ts"
import { inBodyLoadChain } from "../notes/bodyLoading.ts"
import { adoptSeededTree } from "../objects/seedBody.ts"
import { type BlockRow, blockToRow } from "../rows/rowMappers.ts"
import { treesFromRows } from "../rows/treesFromRows.ts"
import {
  endedWriteCount,
  localEditMarks,
  memoryOnlyParts,
  replaceTreesQuietly,
} from "../saving/saveScheduler.ts"
import { dataStore } from "../store/dataStore.ts"
import { idList, inIds, readBlockRows } from "../store/rowReads.ts"
import { sameBlockRow } from "../store/snapshots.ts"
import { createdHereNotUploaded } from "../sync/syncDatabase.ts"
import { busyCaret } from "./busyCaret.ts"
import {
  holdCaretAncestorsOpen,
  keepEqualBlocks,
  mergeRemoteRows,
  protectLocal,
} from "./mergeRemoteRows.ts"

const { getState } = outlineStore

/**
 * The sync client lists here what was written on this device until the server's answer is stored. A
 * block that the server refuses gets its old row back, and nothing else tells of that.
 */
const unansweredBlocks = "SELECT row_id FROM ps_updated_rows WHERE row_type = 'blocks'"

/**
 * Blocks keep their version and time when a page of this device writes them, so the time of their
 * object counts as well: another tab may have written.
 */
const signatureQuery = `WITH unanswered AS (
    SELECT object_id, count(*) AS n FROM blocks WHERE id IN (${unansweredBlocks}) GROUP BY object_id
  )
  SELECT ids.value AS id,
    (SELECT count(*) || ':' || ifnull(max(version), '') || ':' || ifnull(max(updated_at), '') || ':'
        || ifnull(group_concat(iif(collapsed, id, NULL)), '')
      FROM blocks WHERE object_id = ids.value)
    || ':' || ifnull((SELECT updated_at FROM objects WHERE id = ids.value), '')
    || ':' || ifnull((SELECT n FROM unanswered WHERE object_id = ids.value), 0) AS signature
  FROM json_each(?) AS ids`

interface BodySignature {
  readonly id: string
  readonly signature: string
}

/** By object id, when its outlines last agreed with the database. */
const seenSignatures = new Map<string, string>()

/** Objects that show something else than the database, because the caret is in the way. */
const heldObjects = new Set<string>()

/** Loaded objects whose rows are not all on this device. */
const incompleteObjects = new Set<string>()

/** Whether anything waits for the caret to leave its block; it no longer does afterwards. */
export const releaseHeldObjects = (): boolean => {
  const wasHeld = heldObjects.size > 0
  heldObjects.clear()
  return wasHeld
}

export const hasCompletedBody = (): boolean =>
  [...incompleteObjects].some(id => bodyStreamHasSynced(id))

/** False when a merge came between: ask again after it. */
export const refreshBlocks = async (): Promise<boolean> => {
  let changed: readonly BodySignature[] = []
  const readSignatures = async () => {
    const { objects, trees } = getState()
    const loaded = new Set(Array.from(trees.keys(), key => parseTreeKey(key).objectId))
    const ids = [...loaded].filter(id => objects.has(id))
    if (!ids.length) return
    const params = () => [idList(ids)]
    const { rows } = await dataStore.queryRows<BodySignature>({ sql: signatureQuery, params })
    changed = rows.filter(({ id, signature }) => seenSignatures.get(id) !== signature)
  }
  let isDone = await inBodyLoadChain(readSignatures)
  for (const body of changed) {
    isDone = (await inBodyLoadChain(() => refreshBody(body))) && isDone
  }
  return isDone
}

const refreshBody = async ({ id, signature }: BodySignature): Promise<void> => {
  seenSignatures.delete(id)
  const stamps = await readStamps(id)
  if (!(await isShownAlready(id, stamps))) {
    const rows = await readWholeBody(id)
    if (!rows) {
      incompleteObjects.add(id)
      return
    }
    incompleteObjects.delete(id)
    if (!showRows(id, rows)) {
      heldObjects.add(id)
      return
    }
  }
  seenSignatures.set(id, signature)
  rememberBody(id, stamps)
}

/** The outlines of an object that are loaded; a part that has no rows yet is not `stored`. */
const loadedParts = (objectId: string) => {
  const { trees } = getState()
  return objectParts.flatMap(part => {
    const key = treeKey(objectId, part)
    const tree = trees.get(key)
    return tree ? [{ part, key, tree, stored: memoryOnlyParts.get(key) !== tree }] : []
  })
}

// Most of what changes in the rows is what this page has written, and then its echo from the server.
// In a long note it takes a while to find that out from all the rows, so the few are looked for.

/**
 * By block id: a text that changes with what comes from the server and with folds. It ends in 1 while
 * the server's answer to a write of this device, here or in another tab, is still to come.
 */
type RowStamps = Readonly<Record<string, string>>

const stampQuery = `SELECT json_group_object(
    id, ifnull(version, '') || ':' || collapsed || ':' || (id IN (${unansweredBlocks}))
  ) AS stamps FROM blocks WHERE object_id = ? AND ifnull(part, 'notes') ${inIds}`

interface SeenBody {
  readonly stamps: RowStamps
  readonly trees: readonly BlockTree[]
  /** Blocks that it didn't count for, since the database was yet to get them. */
  readonly unsaved: ReadonlySet<string>
}

/** What the store last agreed with the database on, by object id. */
const seenBodies = new Map<string, SeenBody>()

const rememberBody = (objectId: string, stamps: RowStamps): void => {
  const trees = loadedParts(objectId).map(({ tree }) => tree)
  seenBodies.set(objectId, { stamps, trees, unsaved: localEditMarks(objectId).blocks })
}

const readStamps = async (objectId: string): Promise<RowStamps> => {
  const params = () => [objectId, idList(loadedParts(objectId).map(({ part }) => part))]
  const { rows } = await dataStore.queryRows<{ stamps: string }>({ sql: stampQuery, params })
  return JSON.parse(rows[0]!.stamps)
}

const isShownAlready = async (objectId: string, stamps: RowStamps): Promise<boolean> => {
  const seen = seenBodies.get(objectId)
  const parts = loadedParts(objectId)
  if (seen?.trees.length !== parts.length || !parts.every(({ stored }) => stored)) return false
  const changed = new Set(seen.unsaved)
  for (const id in stamps) {
    if (seen.stamps[id] !== stamps[id] || stamps[id]!.endsWith("1")) changed.add(id)
  }
  for (const id in seen.stamps) if (stamps[id] === undefined) changed.add(id)
  // What was changed here may have been put back since.
  for (const [index, { tree }] of parts.entries()) {
    diffMaps(seen.trees[index]!.blocks, tree.blocks, id => changed.add(id))
  }
  const rows = changed.size ? await readBlockRows(`b.id ${inIds}`, [idList(changed)]) : []
  const rowsById = new Map(rows.map(row => [row.id, row]))

  const { blocks: unsaved, folds } = localEditMarks(objectId)
  const shownParts = loadedParts(objectId)
  return [...changed].every(id => {
    const row = rowsById.get(id)
    const place = shownParts.find(({ tree }) => tree.blocks.has(id))
    const shown = place && blockToRow(place.tree.blocks.get(id)!, objectId, place.part)
    if (!unsaved.has(id)) return sameBlockRow(shown, row)
    return !shown || !row || folds.has(id) || shown.collapsed === row.collapsed
  })
}

// The whole body

/**
 * Null while the rows are not all here: the device has let go of the body, or may not follow it. Then
 * the outline in the store is all that there is.
 */
const readWholeBody = async (objectId: string): Promise<readonly BlockRow[] | null> => {
  const isHere = () => bodyStreamHasSynced(objectId)
  const isNew = !isHere() && (await createdHereNotUploaded(objectId))
  for (;;) {
    const writes = endedWriteCount()
    const { rows } = await dataStore.readBlocks({ objectId })
    if (!isNew && !isHere()) return null
    // Otherwise the rows may be older than blocks that nothing protects any more.
    if (endedWriteCount() === writes) return rows
  }
}

/** False when the caret keeps a part of it from being shown. */
const showRows = (objectId: string, rows: readonly BlockRow[]): boolean => {
  const shown = loadedParts(objectId)
  // What was never written isn't compared. It gives way to the first rows that there are.
  const stored = shown.filter(part => part.stored)
  if (shown.some(({ part }) => part === "notes") && !stored.some(({ part }) => part === "notes")) {
    const body = treesFromRows(rows).get(objectId)
    if (body) adoptSeededTree(objectId, body)
  }

  const local = stored.flatMap(({ part, tree }) =>
    Array.from(tree.blocks.values(), block => blockToRow(block, objectId, part)),
  )
  const parts = new Set(stored.map(({ part }) => part))
  const remote = rows.filter(row => parts.has(normalizePart(row.part)))
  const caret = busyCaret()?.id ?? null
  const { blocks: unsaved, folds } = localEditMarks(objectId)
  const { protectedIds, follow } = protectLocal({ unsaved, folds, caret })
  const merged = mergeRemoteRows(local, remote, protectedIds, follow)
  const { rows: next, held } = holdCaretAncestorsOpen(merged ?? local, local, caret)

  if (merged) {
    const found = treesFromRows(next)
    replaceTreesQuietly(
      new Map(
        stored.map(({ key, tree }) => [key, keepEqualBlocks(tree, found.get(key) ?? emptyTree)]),
      ),
    )
    if (caret === null) renewCaret(stored)
  }
  const isCaretRow = ({ id }: BlockRow) => id === caret
  const isCaretKept =
    caret !== null &&
    !unsaved.has(caret) &&
    !sameBlockRow(next.find(isCaretRow), remote.find(isCaretRow))
  return !held && !isCaretKept
}

/** The editor holds the text of its block and takes a new one only with a new caret. */
const renewCaret = (before: readonly { readonly key: string; readonly tree: BlockTree }[]) => {
  const { editing, trees } = getState()
  const place = editing && before.find(({ tree }) => tree.blocks.has(editing.id))
  if (!place) return
  const block = trees.get(place.key)?.blocks.get(editing.id)
  if (block === place.tree.blocks.get(editing.id)) return
  setEditing(block ? { ...editing, caret: "end" } : null)
}
