/** Brings the loaded outlines up to date with the database, around what the user is doing in them. */
import { type BlockRow, blockToRow } from "#exchange/rowMappers.ts"
import { treesFromRows } from "#exchange/treesFromRows.ts"
import {
  type BlockTree,
  emptyTree,
  normalizePart,
  type ObjectPart,
  objectParts,
  parseTreeKey,
  treeKey,
} from "#model/blocks/block.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { captureCaret, isComposing } from "#model/store/outlineHooks.ts"
import { type EditingState, findBlock, type OutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { diffMaps } from "#shared/lib/persistentMap.ts"
import { inBodyLoadChain, unwrittenTree } from "../bodies/bodyLoading.ts"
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
import { createdHereNotBack } from "../sync/syncDatabase.ts"
import { isPartOfMerge } from "./mergedNotes.ts"
import {
  holdCaretAncestorsOpen,
  keepEqualBlocks,
  mergeRemoteRows,
  protectLocal,
  sameRows,
} from "./mergeRemoteRows.ts"
import { followWords, holdsWords, type OwnLine, readOwnLines, wordsToFollow } from "./ownWords.ts"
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

/**
 * By block id: a text that changes with what comes from the server and with folds. It ends in 1 while
 * the server's answer to a write of this device, here or in another tab, is still to come.
 */
type RowStamps = Readonly<Record<string, string>>

/** Both from one moment: rows that leave the device may come back as they were. */
const stateQuery = `SELECT (SELECT signature FROM (${signatureQuery})) AS signature,
    json_group_object(
      id, ifnull(version, '') || ':' || collapsed || ':' || (id IN (${unansweredRows("blocks")}))
    ) AS stamps
  FROM blocks WHERE object_id = ?`

interface BodyState {
  readonly signature: string
  readonly stamps: RowStamps
}

const readState = async (objectId: string): Promise<BodyState> => {
  const params = () => [idList([objectId]), objectId]
  const { rows } = await dataStore.queryRows<{ signature: string; stamps: string }>({
    sql: stateQuery,
    params,
  })
  const { signature, stamps } = rows[0]!
  return { signature, stamps: JSON.parse(stamps) }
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

/**
 * False when a merge came between: ask again after it. An object that fails keeps none of the others from
 * being refreshed.
 */
export const refreshBlocks = async (): Promise<boolean> => {
  let changed: readonly BodySignature[] = []
  const readSignatures = async () => {
    const { objects, trees } = getState()
    const loaded = new Set(Array.from(trees.keys(), key => parseTreeKey(key).objectId))
    const ids = [...loaded].filter(id => objects.has(id) && !isPartOfMerge(id))
    if (!ids.length) return
    const params = () => [idList(ids)]
    const { rows } = await dataStore.queryRows<BodySignature>({ sql: signatureQuery, params })
    changed = rows.filter(({ id, signature }) => {
      return seenSignatures.get(id) !== signature || !areSeenTreesShown(id)
    })
  }
  // Those that are still loaded are looked at again.
  incompleteObjects.clear()
  let isDone = await inBodyLoadChain(readSignatures)
  const failures: unknown[] = []
  for (const { id } of changed) {
    try {
      isDone = (await inBodyLoadChain(() => refreshBody(id))) && isDone
    } catch (error) {
      failures.push(error)
    }
  }
  if (failures.length) throw failures[0]
  return isDone
}

const refreshBody = async (id: string): Promise<void> => {
  seenSignatures.delete(id)
  const state = await readState(id)
  const changed = await readChangedRows(id, state)
  if (changed && areRowsShown(id, changed)) return rememberBody(id, state)
  // Noted before it is asked for: the last rows can come while the others are read.
  incompleteObjects.add(id)
  const body = await readWholeBody(id)
  if (!body) {
    if (isShown(id)) followAgainIfLost(id)
    return
  }
  incompleteObjects.delete(id)
  if (!showRows(id, body, state.stamps)) heldObjects.add(id)
  else if (isSameMoment(body, state)) rememberBody(id, state)
}

/** The rows are read later: what has come, gone or been folded since may soon be as it was. */
const isSameMoment = ({ rows }: StoredBody, { stamps }: BodyState): boolean =>
  rows.length === Object.keys(stamps).length &&
  rows.every(({ id, collapsed }) => stamps[id]?.split(":")[1] === String(collapsed))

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
  for (;;) {
    const writes = endedWriteCount()
    const { rows } = await dataStore.readBlocks({ objectId })
    const ownLines = await readOwnLines(objectId)
    if (!isHere() && !(await createdHereNotBack(objectId))) return null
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

/** An older version of a note may have had no line. There is one to write in all the same. */
const bodyWithoutRows = (objectId: string, part: ObjectPart): BlockTree =>
  part === "notes" ? unwrittenTree(objectId, part) : emptyTree

/** False when the caret keeps a part of it from being shown. */
const showRows = (objectId: string, { rows, ownLines }: StoredBody, stamps: RowStamps): boolean => {
  if (getState().trees.get(objectId)?.isUnwritten) {
    const body = treesFromRows(rows).get(objectId)
    if (body) adoptSeededTree(objectId, body)
  }
  // What was never written is compared only once there are rows, to which it gives way.
  const isBegun = (part: ObjectPart) => rows.some(row => normalizePart(row.part) === part)
  const shown = loadedParts(objectId).filter(({ part, stored }) => stored || isBegun(part))
  const stored = [...shown, ...begunParts(objectId, rows)]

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
  const busyLine = busy && placeNow(busy.id)
  const isBusyLine = ({ id }: BlockRow) => id === busyLine
  const [shownLine, storedLine] = [local.find(isBusyLine), remote.find(isBusyLine)]
  const caret = busy && takesNews(objectId, busy, shownLine, storedLine, stamps) ? null : busyLine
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
        stored.filter(isLoaded).map(({ part, key, tree }) => {
          const body = found.get(key)
          return [key, body ? keepEqualBlocks(tree, body) : bodyWithoutRows(objectId, part)]
        }),
      ),
    )
    if (followed && moved.has(followed.id)) {
      setEditing({ ...followed, id: placeNow(followed.id), caret: { unscrolled: followed.caret } })
    }
    if (caret === null) endEditingIfGone(stored)
  }
  const isCaretKept =
    caret !== null && !unsaved.has(caret) && !sameBlockRow(next.find(isBusyLine), storedLine)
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

interface SeenBody extends BodyState {
  readonly trees: readonly BlockTree[]
  /** Blocks that it didn't count for, since the database was yet to get them. */
  readonly unsaved: ReadonlySet<string>
  /** What those and the ones without the server's answer said before, by id. */
  readonly unanswered: ReadonlyMap<string, InlineContent>
}

/** What the store last agreed with the database on, by object id. */
const seenBodies = new Map<string, SeenBody>()

/** A merge that the server refuses at once leaves the rows as they were, but the store has what it made. */
const areSeenTreesShown = (objectId: string): boolean => {
  const parts = loadedParts(objectId)
  const trees = seenBodies.get(objectId)?.trees ?? []
  return trees.length === parts.length && parts.every(({ tree }, index) => tree === trees[index])
}

/** What a block said when the server last had all that was written in it here. */
const answeredContent = ({ unanswered, trees }: SeenBody, id: string): InlineContent =>
  unanswered.get(id) ?? trees.find(({ blocks }) => blocks.has(id))?.blocks.get(id)?.content ?? []

/** To be called in the moment in which they agree. */
const rememberBody = (objectId: string, state: BodyState): void => {
  const trees = loadedParts(objectId).map(({ tree }) => tree)
  const { blocks: unsaved } = localEditMarks(objectId)
  const seen = seenBodies.get(objectId)
  const open = new Set(unsaved)
  for (const id in state.stamps) if (state.stamps[id]!.endsWith("1")) open.add(id)
  const unanswered = new Map(Array.from(open, id => [id, seen ? answeredContent(seen, id) : []]))
  seenSignatures.set(objectId, state.signature)
  seenBodies.set(objectId, { ...state, trees, unsaved, unanswered })
}

/**
 * Most of what changes in the rows of a note is what this page has written, and then its echo from the
 * server. In a long note it takes a while to find that out from all rows, so these are the few that can
 * have changed, by id; null when all have to be looked at.
 */
const readChangedRows = async (
  objectId: string,
  { stamps }: BodyState,
): Promise<ReadonlyMap<string, BlockRow | undefined> | null> => {
  const seen = seenBodies.get(objectId)
  const parts = loadedParts(objectId)
  if (seen?.trees.length !== parts.length || !parts.every(({ stored }) => stored)) return null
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
  return new Map(Array.from(changed, id => [id, rowsById.get(id)]))
}

const areRowsShown = (
  objectId: string,
  changed: ReadonlyMap<string, BlockRow | undefined>,
): boolean => {
  const { blocks: unsaved, folds } = localEditMarks(objectId)
  const shownParts = loadedParts(objectId)
  return [...changed].every(([id, row]) => {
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

/** Nobody writes on another device and is back within it. Phones compose a word for almost as long. */
const pauseMs = 6000

let isTyping = false
let pauseTimer: ReturnType<typeof setTimeout> | undefined

/** Whether others can have read what the line says here, as far as this page can tell. */
const wasTaken = (
  objectId: string,
  { id, content }: BlockRow,
  stored: BlockRow,
  stamps: RowStamps,
): boolean => {
  const seen = seenBodies.get(objectId)
  if (!seen) return true
  const known = answeredContent(seen, id)
  if (!seen.unanswered.has(id) && JSON.stringify(known) === content) return true
  // Whoever goes on at once is heard together with the server. Their text holds what was written here.
  const isAnswered = !localEditMarks(objectId).blocks.has(id) && stamps[id]?.endsWith("0")
  const textOf = (row: string) => contentPlainText(JSON.parse(row))
  return Boolean(
    isAnswered && holdsWords(textOf(stored.content), textOf(content), contentPlainText(known)),
  )
}

/**
 * Whoever goes on in this line on their phone knows what it says, and writes on behind that when they come
 * back: it has to be here by then. What stays out as long as the caret is busy could take its line away or
 * lead it into another cell, begins the empty line that somebody is about to begin here, or was written
 * without a word of what is shown, which the server has set aside.
 */
const takesNews = (
  objectId: string,
  { cell }: EditingState,
  shown: BlockRow | undefined,
  stored: BlockRow | undefined,
  stamps: RowStamps,
): boolean => {
  const isFree = !isTyping && !isComposing() && !cell
  if (!isFree || !stored || !shown || shown.content === "[]") return false
  return wasTaken(objectId, shown, stored, stamps)
}

const lastStepAt = (steps: OutlineState["undoStack"]): number => steps.at(-1)?.time ?? 0

/** Tells when the caret has left a block or rests in it, and when the page has been left. */
export const onCaretFree = (tell: () => void): void => {
  const rest = () => {
    // By the clock, a timer may run a little ahead.
    touchedAt = Number.NEGATIVE_INFINITY
    tell()
  }
  const pause = () => {
    isTyping = false
    tell()
  }
  // Whoever comes back sees what was written in the line elsewhere, as in another tab, and goes on behind it.
  globalThis.addEventListener?.("blur", rest)
  outlineStore.subscribe(({ editing, undoStack }, previous) => {
    // What comes from elsewhere drops steps, and adds none.
    const isTyped = lastStepAt(undoStack) > lastStepAt(previous.undoStack)
    if (editing === previous.editing && !isTyped) return
    touchedAt = Date.now()
    clearTimeout(restTimer)
    if (editing) restTimer = setTimeout(rest, restMs)
    if (isTyped) {
      isTyping = true
      clearTimeout(pauseTimer)
      pauseTimer = setTimeout(pause, pauseMs)
    }
    if (editing?.id !== previous.editing?.id) tell()
  })
}
