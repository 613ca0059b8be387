/**
 * Brings the loaded outlines up to date with the database, without disturbing what the user is
 * writing.
 */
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
import { isComposing } from "#model/store/outlineHooks.ts"
import { findBlock } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { keepCaret, movePlaces } from "#model/store/places.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { inLoadQueue, unwrittenTree } from "../bodies/bodyLoading.ts"
import { bodyStreamHasSynced, followAgainIfLost } from "../bodies/bodySubscriptions.ts"
import { adoptSeededTree } from "../objects/seedBody.ts"
import {
  renameUnsavedLines,
  replaceTreesQuietly,
  storedVersion,
  unsavedEdits,
} from "../saving/saveScheduler.ts"
import { sameBlockRow } from "../store/blockVersions.ts"
import { dataStore } from "../store/dataStore.ts"
import { idList, inIds, readBlockRows } from "../store/rowReads.ts"
import { isUnconfirmedNote } from "../sync/syncDatabase.ts"
import { mayCaretLineChange } from "./busyCaret.ts"
import { isPartOfMerge } from "./mergedNotes.ts"
import { keepEqualBlocks, keepInSight, mergeRemoteRows, sameRows } from "./mergeRemoteRows.ts"
import { movedWords, moveWords, type OwnLine, readOwnLines } from "./ownWords.ts"
import { isShown } from "./refreshObjects.ts"
import {
  type BodyState,
  changedBlocks,
  isAsSeen,
  isContinued,
  isSameMoment,
  readSignatures,
  readState,
  type SeenBody,
  toSeenBody,
} from "./seenBodies.ts"

const { getState } = outlineStore

/** When the outlines of each object last agreed with the database. */
const seenBodies = new Map<string, SeenBody>()

/** Loaded objects of which this device doesn't have all rows. */
const incompleteObjects = new Set<string>()

export const hasCompletedBody = (): boolean =>
  [...incompleteObjects].some(id => bodyStreamHasSynced(id))

/** Whether a change from elsewhere isn't shown yet because of the caret. */
let isHeld = false

/** Whether a change has been waiting for the caret to leave. Resets that. */
export const releaseHeld = (): boolean => {
  const wasHeld = isHeld
  isHeld = false
  return wasHeld
}

/**
 * False when a merge got in between; then it must be called again. If one object fails, the others
 * are refreshed all the same.
 */
export const refreshBlocks = async (): Promise<boolean> => {
  let changed: readonly string[] = []
  const findChanged = async () => {
    const { objects, trees } = getState()
    const loaded = new Set(Array.from(trees.keys(), key => parseTreeKey(key).objectId))
    const ids = [...loaded].filter(id => objects.has(id) && !isPartOfMerge(id))
    if (!ids.length) return
    changed = (await readSignatures(ids))
      .filter(({ id, signature }) => !isAsSeen(seenBodies.get(id), signature, loadedTrees(id)))
      .map(({ id }) => id)
  }
  // Objects that are still incomplete are added again below.
  incompleteObjects.clear()
  let isDone = await inLoadQueue(findChanged)
  const failures: unknown[] = []
  for (const id of changed) {
    try {
      isDone = (await inLoadQueue(() => refreshBody(id))) && isDone
    } catch (error) {
      failures.push(error)
    }
  }
  if (failures.length) throw failures[0]
  return isDone
}

const refreshBody = async (id: string): Promise<void> => {
  const state = await readState(id)
  if (await agreesAlready(id, state)) return
  // Added before the rows are read, since the last ones may arrive during that.
  incompleteObjects.add(id)
  const body = await readWholeBody(id, state)
  if (!body) {
    if (isShown(id)) followAgainIfLost(id)
    return
  }
  incompleteObjects.delete(id)
  if (!showBody(id, body)) isHeld = true
  else if (isSameMoment(body.rows, state)) rememberBody(id, state)
}

interface LoadedPart {
  readonly part: ObjectPart
  readonly key: string
  readonly tree: BlockTree
}

const loadedParts = (objectId: string): LoadedPart[] => {
  const { trees } = getState()
  return objectParts.flatMap(part => {
    const key = treeKey(objectId, part)
    const tree = trees.get(key)
    return tree ? [{ part, key, tree }] : []
  })
}

const loadedTrees = (objectId: string): BlockTree[] => loadedParts(objectId).map(({ tree }) => tree)

/** Must be called at a moment when the outlines agree with the database. */
const rememberBody = (objectId: string, state: BodyState): void => {
  const { blocks: unsaved } = unsavedEdits(objectId)
  const seen = toSeenBody(seenBodies.get(objectId), state, loadedTrees(objectId), unsaved)
  seenBodies.set(objectId, seen)
}

/** The rows that the outlines would be saved as, of all blocks or of the given ones. */
const shownRows = (objectId: string, parts: readonly LoadedPart[], ids?: ReadonlySet<string>) =>
  parts.flatMap(({ part, tree: { blocks } }) =>
    [...(ids ?? blocks.keys())].flatMap(id => {
      const block = blocks.get(id)
      return block ? [blockToRow(block, objectId, part)] : []
    }),
  )

const agreesAlready = async (objectId: string, state: BodyState): Promise<boolean> => {
  const ids = changedBlocks(seenBodies.get(objectId), state, loadedTrees(objectId))
  if (!ids) return false
  const rows = ids.size ? await readBlockRows(`b.id ${inIds}`, [idList(ids)]) : []
  const shown = shownRows(objectId, loadedParts(objectId), ids)
  if (!sameRows(shown, mergeRemoteRows(shown, rows, unsavedEdits(objectId)))) return false
  rememberBody(objectId, state)
  return true
}

interface StoredBody {
  /** Read before the rows. */
  readonly state: BodyState
  readonly rows: readonly BlockRow[]
  readonly ownLines: readonly OwnLine[]
}

/**
 * Null when the device doesn't have all rows, because it no longer follows the note. The loaded
 * outline is then the only complete one.
 */
const readWholeBody = async (objectId: string, state: BodyState): Promise<StoredBody | null> => {
  const isHere = () => bodyStreamHasSynced(objectId)
  for (;;) {
    const writes = storedVersion()
    const { rows } = await dataStore.readBlocks({ objectId })
    const ownLines = await readOwnLines(objectId)
    if (!isHere() && !(await isUnconfirmedNote(objectId))) return null
    // If a write has ended meanwhile, the rows may be older than the blocks on the screen, which no
    // longer count as unsaved.
    if (storedVersion() === writes) return { state, rows, ownLines }
  }
}

/**
 * Whether the line with the caret must stay as it is for now. Lines with unsaved edits stay anyway.
 */
const keepsLine = (
  objectId: string,
  line: string,
  local: readonly BlockRow[],
  { rows, state }: StoredBody,
): boolean => {
  const [shown, stored] = [local, rows].map(each => each.find(({ id }) => id === line))
  if (unsavedEdits(objectId).blocks.has(line) || sameBlockRow(shown, stored)) return false
  const isAnswered = !state.unanswered.includes(line)
  return !mayCaretLineChange(isContinued(seenBodies.get(objectId), shown, stored, isAnswered))
}

/** False when a part of the change isn't shown because of the caret. */
const showBody = (objectId: string, body: StoredBody): boolean => {
  const { rows, ownLines } = body
  if (getState().trees.get(objectId)?.isUnwritten) {
    const notes = treesFromRows(rows).get(objectId)
    if (notes) adoptSeededTree(objectId, notes)
  }
  // Parts that were never written stay as they are until the database has rows that replace them.
  const begun = new Set(rows.map(row => normalizePart(row.part)))
  const parts = loadedParts(objectId).filter(
    ({ part, tree }) => !tree.isUnwritten || begun.has(part),
  )
  const shown = shownRows(objectId, parts)

  const moved = movedWords(objectId, ownLines, shown, rows)
  // An input method that is composing a word would go on writing in the old line.
  if (moved.size && isComposing()) return false
  renameUnsavedLines(objectId, moved)
  const local = moveWords(shown, rows, moved)
  const kept = keepCaret()
  const before = kept?.editing
  movePlaces(place => ({ ...place, id: moved.get(place.id) ?? place.id }))
  const line = kept?.editing?.id

  const unsaved = unsavedEdits(objectId)
  const merged = mergeRemoteRows(local, rows, unsaved)
  let next = merged
  if (line) {
    if (keepsLine(objectId, line, local, body)) {
      // The line is treated as if it had unsaved edits.
      const blocks = new Set([...unsaved.blocks, line])
      next = mergeRemoteRows(local, rows, { ...unsaved, blocks })
    }
    // The line stays in sight even if nobody has typed for long, since the user may come back and type on.
    next = keepInSight(next, local, line)
  }

  // The ids of moved lines may be all that has changed.
  if (!sameRows(shown, next)) {
    replaceOutlines(objectId, parts, next)
    const now = kept?.editing
    // The words can be in another line by now, or in another cell of the table.
    if (now && (now.id !== before?.id || !sameValue(now.cell, before.cell))) {
      setEditing({ ...now, caret: { unscrolled: now.caret } })
    }
    endEditingIfGone(parts)
  }
  return sameRows(merged, next)
}

const replaceOutlines = (
  objectId: string,
  parts: readonly LoadedPart[],
  rows: readonly BlockRow[],
): void => {
  const trees = treesFromRows(rows)
  for (const { part, key, tree } of parts) {
    const found = trees.get(key)
    if (found) trees.set(key, keepEqualBlocks(tree, found))
    // An older version of the note may have had no lines at all; then it gets an empty one to write
    // in.
    else trees.set(key, part === "notes" ? unwrittenTree(objectId, part) : emptyTree)
  }
  replaceTreesQuietly(trees)
}

/**
 * Ends the editing of a block that no longer exists. Otherwise the editor follows the text of its
 * block by itself.
 */
const endEditingIfGone = (before: readonly LoadedPart[]): void => {
  const { editing, trees } = getState()
  if (!editing || !before.some(({ tree }) => tree.blocks.has(editing.id))) return
  if (!findBlock(trees, editing.id)) setEditing(null)
}
