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
import { uploadQueueTable } from "../schema/transactionMarks.ts"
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
 * Blocks keep their version and time when a page of this device writes them, so the time of their
 * object counts as well: another tab may have written.
 */
const signatureQuery = `SELECT ids.value AS id,
  (SELECT count(*) || ':' || ifnull(max(version), '') || ':' || ifnull(max(updated_at), '') || ':'
      || ifnull(group_concat(iif(collapsed, id, NULL)), '')
    FROM blocks WHERE object_id = ids.value)
  || ':' || ifnull((SELECT updated_at FROM objects WHERE id = ids.value), '') AS signature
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
  seenStamps.set(id, stamps)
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
 * By block id: a text that changes with what comes from the server and with folds. It ends in 1 when
 * the block was written on this device, here or in another tab, and not uploaded.
 */
type RowStamps = Readonly<Record<string, string>>

const stampQuery = `SELECT json_group_object(id, ifnull(version, '') || ':' || collapsed || ':' ||
    (id IN (SELECT data ->> 'id' FROM ${uploadQueueTable} WHERE data ->> 'type' = 'blocks'))) AS stamps
  FROM blocks WHERE object_id = ? AND ifnull(part, 'notes') ${inIds}`

/** By object id, when its outlines last agreed with the database. */
const seenStamps = new Map<string, RowStamps>()

const readStamps = async (objectId: string): Promise<RowStamps> => {
  const params = () => [objectId, idList(loadedParts(objectId).map(({ part }) => part))]
  const { rows } = await dataStore.queryRows<{ stamps: string }>({ sql: stampQuery, params })
  return JSON.parse(rows[0]!.stamps)
}

const isShownAlready = async (objectId: string, stamps: RowStamps): Promise<boolean> => {
  const seen = seenStamps.get(objectId)
  if (!seen) return false
  const isChanged = (id: string) => seen[id] !== stamps[id] || stamps[id]!.endsWith("1")
  const changed = Object.keys(stamps).filter(isChanged)
  const gone = Object.keys(seen).filter(id => stamps[id] === undefined)
  const rows = changed.length ? await readBlockRows(`b.id ${inIds}`, [idList(changed)]) : []

  const parts = loadedParts(objectId)
  if (!parts.every(({ stored }) => stored)) return false
  const { blocks: unsaved, folds } = localEditMarks(objectId)
  const shownRow = (id: string) => {
    const place = parts.find(({ tree }) => tree.blocks.has(id))
    return place && blockToRow(place.tree.blocks.get(id)!, objectId, place.part)
  }
  const isShown = (row: BlockRow) => {
    const shown = shownRow(row.id)
    if (!unsaved.has(row.id)) return sameBlockRow(shown, row)
    return !shown || folds.has(row.id) || shown.collapsed === row.collapsed
  }
  return rows.every(isShown) && gone.every(id => unsaved.has(id) || !shownRow(id))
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
