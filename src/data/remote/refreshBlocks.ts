/** Brings the loaded outlines up to date with the database, around what the user is doing in them. */
import { type BlockRow, blockToRow } from "#exchange/rowMappers.ts"
import { treesFromRows } from "#exchange/treesFromRows.ts"
import {
  type BlockTree,
  emptyTree,
  normalizePart,
  objectParts,
  parseTreeKey,
  treeKey,
} from "#model/blocks/block.ts"
import { captureCaret, isComposing } from "#model/store/outlineHooks.ts"
import { type EditingState, findBlock } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { diffMaps } from "#shared/lib/persistentMap.ts"
import { inBodyLoadChain } from "../bodies/bodyLoading.ts"
import { bodyStreamHasSynced, followAgainIfLost } from "../bodies/bodySubscriptions.ts"
import { adoptSeededTree } from "../objects/seedBody.ts"
import {
  endedWriteCount,
  localEditMarks,
  renameMarks,
  replaceTreesQuietly,
} from "../saving/saveScheduler.ts"
import { sameBlockRow } from "../store/blockVersions.ts"
import { dataStore } from "../store/dataStore.ts"
import { idList, inIds, readBlockRows } from "../store/rowReads.ts"
import { createdHereNotUploaded } from "../sync/syncDatabase.ts"
import { isPartOfMerge } from "./mergedNotes.ts"
import {
  holdCaretAncestorsOpen,
  keepEqualBlocks,
  mergeRemoteRows,
  protectLocal,
  sameRows,
} from "./mergeRemoteRows.ts"
import { followWords, type OwnLine, readOwnLines, wordsToFollow } from "./ownWords.ts"
import { isShown } from "./refreshObjects.ts"

const { getState } = outlineStore

/**
 * The sync client lists here what was written on this device until the server's answer is stored. A
 * block that the server refuses gets its old row back, and nothing else tells of that.
 */
const unansweredRows = (table: "blocks" | "objects"): string =>
  `SELECT row_id FROM ps_updated_rows WHERE row_type = '${table}'`

/**
 * Blocks keep their version and time when a page of this device writes them, so the time of their
 * object counts as well: another tab may have written.
 */
const signatureQuery = `WITH unanswered AS (
    SELECT object_id, count(*) AS n FROM blocks WHERE id IN (${unansweredRows("blocks")}) GROUP BY object_id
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
    const ids = [...loaded].filter(id => objects.has(id) && !isPartOfMerge(id))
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
    const body = await readWholeBody(id)
    if (!body) {
      incompleteObjects.add(id)
      if (isShown(id)) followAgainIfLost(id)
      return
    }
    incompleteObjects.delete(id)
    if (!showRows(id, body)) {
      heldObjects.add(id)
      return
    }
  }
  seenSignatures.set(id, signature)
  rememberBody(id, stamps)
}

interface StoredBody {
  readonly rows: readonly BlockRow[]
  readonly ownLines: readonly OwnLine[]
}

/**
 * Null while the rows are not all here: the device has let go of the body, or may not follow it. Then
 * the outline in the store is all that there is.
 */
const readWholeBody = async (objectId: string): Promise<StoredBody | null> => {
  const isHere = () => bodyStreamHasSynced(objectId)
  const isNew = !isHere() && (await createdHereNotUploaded(objectId))
  for (;;) {
    const writes = endedWriteCount()
    const { rows } = await dataStore.readBlocks({ objectId })
    const ownLines = await readOwnLines(objectId)
    if (!isNew && !isHere()) return null
    // Otherwise the rows may be older than blocks that nothing protects any more.
    if (endedWriteCount() === writes) return { rows, ownLines }
  }
}

/** The parts that have got their first rows since the note was read, on another device or in another tab. */
const begunParts = (objectId: string, rows: readonly BlockRow[]) => {
  const { trees } = getState()
  return [...new Set(rows.map(row => normalizePart(row.part)))].flatMap(part => {
    const key = treeKey(objectId, part)
    return trees.has(key) ? [] : [{ part, key, tree: emptyTree }]
  })
}

/** False when the caret keeps a part of it from being shown. */
const showRows = (objectId: string, { rows, ownLines }: StoredBody): boolean => {
  const shown = loadedParts(objectId)
  // What was never written isn't compared. It gives way to the first rows that there are.
  const stored = [...shown.filter(part => part.stored), ...begunParts(objectId, rows)]
  if (shown.some(({ part }) => part === "notes") && !stored.some(({ part }) => part === "notes")) {
    const body = treesFromRows(rows).get(objectId)
    if (body) adoptSeededTree(objectId, body)
  }

  const shownRows = stored.flatMap(({ part, tree }) =>
    Array.from(tree.blocks.values(), block => blockToRow(block, objectId, part)),
  )
  const parts = new Set(stored.map(({ part }) => part))
  const remote = rows.filter(row => parts.has(normalizePart(row.part)))
  const moved = wordsToFollow(objectId, ownLines, shownRows, remote)
  // An input method would write into the line that it knows.
  if (moved.size && isComposing()) return false
  renameMarks(objectId, moved)
  const local = followWords(shownRows, remote, moved)
  const followed = captureCaret(getState())?.editing
  const placeNow = (id: string) => moved.get(id) ?? id
  const busy = busyCaret()
  const caret = busy && placeNow(busy.id)
  const { blocks: unsaved, folds } = localEditMarks(objectId)
  const { protectedIds, follow } = protectLocal({ unsaved, folds, caret })
  const merged = mergeRemoteRows(local, remote, protectedIds, follow)
  // Also a caret that rests stays in sight: whoever comes back to it types on.
  const resting = followed ? placeNow(followed.id) : null
  const { rows: next, held } = holdCaretAncestorsOpen(merged ?? local, local, resting)

  // Words that have moved can be all that has changed.
  if (!sameRows(shownRows, next)) {
    const found = treesFromRows(next)
    const isLoaded = ({ key }: { readonly key: string }) =>
      found.has(key) || getState().trees.has(key)
    replaceTreesQuietly(
      new Map(
        stored
          .filter(isLoaded)
          .map(({ key, tree }) => [key, keepEqualBlocks(tree, found.get(key) ?? emptyTree)]),
      ),
    )
    if (followed && moved.has(followed.id)) {
      setEditing({ ...followed, id: placeNow(followed.id), caret: { unscrolled: followed.caret } })
    }
    if (caret === null) endEditingIfGone(stored)
  }
  const isCaretRow = ({ id }: BlockRow) => id === caret
  const isCaretKept =
    caret !== null &&
    !unsaved.has(caret) &&
    !sameBlockRow(next.find(isCaretRow), remote.find(isCaretRow))
  return !held && !isCaretKept
}

/** The editor follows the text of its block by itself, as long as there is one. */
const endEditingIfGone = (before: readonly { readonly tree: BlockTree }[]): void => {
  const { editing, trees } = getState()
  if (!editing || !before.some(({ tree }) => tree.blocks.has(editing.id))) return
  if (!findBlock(trees, editing.id)) setEditing(null)
}

// What is shown already

/** The outlines of an object that are loaded; a part that has no rows yet is not `stored`. */
const loadedParts = (objectId: string) => {
  const { trees } = outlineStore.getState()
  return objectParts.flatMap(part => {
    const key = treeKey(objectId, part)
    const tree = trees.get(key)
    return tree ? [{ part, key, tree, stored: !tree.isUnwritten }] : []
  })
}

/**
 * By block id: a text that changes with what comes from the server and with folds. It ends in 1 while
 * the server's answer to a write of this device, here or in another tab, is still to come.
 */
type RowStamps = Readonly<Record<string, string>>

const stampQuery = `SELECT json_group_object(
    id, ifnull(version, '') || ':' || collapsed || ':' || (id IN (${unansweredRows("blocks")}))
  ) AS stamps FROM blocks WHERE object_id = ?`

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
  const params = () => [objectId]
  const { rows } = await dataStore.queryRows<{ stamps: string }>({ sql: stampQuery, params })
  return JSON.parse(rows[0]!.stamps)
}

/**
 * Most of what changes in the rows of a note is what this page has written, and then its echo from the
 * server. In a long note it takes a while to find that out from all rows, so the few that can have
 * changed are looked for.
 */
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

// The caret

/**
 * A caret that was left standing for so long is in nobody's way. Who goes on on another device finds
 * the same line up to date here, and doesn't write over it.
 */
const restMs = 60_000

/** Counts as just now until somebody watches. */
let touchedAt = Number.POSITIVE_INFINITY
let restTimer: ReturnType<typeof setTimeout> | undefined

/** The user is in another tab or application, perhaps at the same line there. */
const isPageLeft = () => typeof document !== "undefined" && !document.hasFocus()

/** The caret while the user is writing at it. */
export const busyCaret = (): EditingState | null =>
  Date.now() - touchedAt < restMs && !isPageLeft() ? outlineStore.getState().editing : null

/** Tells when the caret has left a block, and when it or the page has been left. */
export const onCaretFree = (tell: () => void): void => {
  globalThis.addEventListener?.("blur", tell)
  outlineStore.subscribe(({ editing, undoStack }, previous) => {
    if (editing === previous.editing && undoStack === previous.undoStack) return
    touchedAt = Date.now()
    clearTimeout(restTimer)
    if (editing) restTimer = setTimeout(tell, restMs)
    if (editing?.id !== previous.editing?.id) tell()
  })
}
