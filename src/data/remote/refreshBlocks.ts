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
import { movedCell, tableCellsOf } from "#model/kinds/table.ts"
import { captureCaret, isComposing } from "#model/store/outlineHooks.ts"
import { findBlock } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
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
import { caretLetsIn } from "./busyCaret.ts"
import { isPartOfMerge } from "./mergedNotes.ts"
import { keepEqualBlocks, keepInSight, mergeRemoteRows, sameRows } from "./mergeRemoteRows.ts"
import { followWords, type OwnLine, readOwnLines, wordsToFollow } from "./ownWords.ts"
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
  seeBody,
} from "./seenBodies.ts"

const { getState } = outlineStore

/** By object id, when its outlines last agreed with the database. */
const seenBodies = new Map<string, SeenBody>()

/** Loaded objects whose rows are not all on this device. */
const incompleteObjects = new Set<string>()

export const hasCompletedBody = (): boolean =>
  [...incompleteObjects].some(id => bodyStreamHasSynced(id))

/** Something else is shown than the database has, because the caret is in the way. */
let isHeld = false

/** Whether anything waits for the caret to leave its block; it no longer does afterwards. */
export const releaseHeld = (): boolean => {
  const wasHeld = isHeld
  isHeld = false
  return wasHeld
}

/**
 * False when a merge came between: ask again after it. An object that fails keeps none of the others from
 * being refreshed.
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
  // Those that are still loaded are looked at again.
  incompleteObjects.clear()
  let isDone = await inBodyLoadChain(findChanged)
  const failures: unknown[] = []
  for (const id of changed) {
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
  const state = await readState(id)
  if (await agreesAlready(id, state)) return
  // Noted before it is asked for: the last rows can come while the others are read.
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

/** To be called in the moment in which they agree. */
const rememberBody = (objectId: string, state: BodyState): void => {
  const { blocks: unsaved } = localEditMarks(objectId)
  const seen = seeBody(seenBodies.get(objectId), state, loadedTrees(objectId), unsaved)
  seenBodies.set(objectId, seen)
}

/** What the outlines say, of all blocks or of some. */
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
  if (!sameRows(shown, mergeRemoteRows(shown, rows, localEditMarks(objectId)))) return false
  rememberBody(objectId, state)
  return true
}

interface StoredBody {
  /** From before the rows were read. */
  readonly state: BodyState
  readonly rows: readonly BlockRow[]
  readonly ownLines: readonly OwnLine[]
}

/**
 * Null while the rows are not all here: the device has let go of the body, or may not follow it. Then
 * the outline in the store is all that there is.
 */
const readWholeBody = async (objectId: string, state: BodyState): Promise<StoredBody | null> => {
  const isHere = () => bodyStreamHasSynced(objectId)
  for (;;) {
    const writes = endedWriteCount()
    const { rows } = await dataStore.readBlocks({ objectId })
    const ownLines = await readOwnLines(objectId)
    if (!isHere() && !(await createdHereNotBack(objectId))) return null
    // Otherwise the rows may be older than blocks that nothing protects any more.
    if (endedWriteCount() === writes) return { state, rows, ownLines }
  }
}

/** Whether the caret keeps its line from following the database. One that is yet to be saved doesn't anyway. */
const keepsLine = (
  objectId: string,
  line: string,
  local: readonly BlockRow[],
  { rows, state }: StoredBody,
): boolean => {
  const [shown, stored] = [local, rows].map(each => each.find(({ id }) => id === line))
  if (localEditMarks(objectId).blocks.has(line) || sameBlockRow(shown, stored)) return false
  const isAnswered = !state.unanswered.includes(line)
  return !caretLetsIn(isContinued(seenBodies.get(objectId), shown, stored, isAnswered))
}

/** False when the caret keeps a part of it from being shown. */
const showBody = (objectId: string, body: StoredBody): boolean => {
  const { rows, ownLines } = body
  if (getState().trees.get(objectId)?.isUnwritten) {
    const notes = treesFromRows(rows).get(objectId)
    if (notes) adoptSeededTree(objectId, notes)
  }
  // What was never written is compared only once there are rows, to which it gives way.
  const begun = new Set(rows.map(row => normalizePart(row.part)))
  const parts = loadedParts(objectId).filter(
    ({ part, tree }) => !tree.isUnwritten || begun.has(part),
  )
  const shown = shownRows(objectId, parts)

  const moved = wordsToFollow(objectId, ownLines, shown, rows)
  // An input method would write into the line that it knows.
  if (moved.size && isComposing()) return false
  renameMarks(objectId, moved)
  const local = followWords(shown, rows, moved)
  const before = captureCaret(getState())?.editing
  const caret = before && { ...before, id: moved.get(before.id) ?? before.id }

  const marks = localEditMarks(objectId)
  const merged = mergeRemoteRows(local, rows, marks)
  let next = merged
  if (caret) {
    if (keepsLine(objectId, caret.id, local, body)) {
      // As if it were yet to be saved.
      const blocks = new Set([...marks.blocks, caret.id])
      next = mergeRemoteRows(local, rows, { ...marks, blocks })
    }
    // Also a caret that rests stays in sight: whoever comes back to it types on.
    next = keepInSight(next, local, caret.id)
  }

  // Words that have moved can be all that has changed.
  if (!sameRows(shown, next)) {
    const table = before && shownTable(before.id)
    replaceOutlines(objectId, parts, next)
    if (caret) {
      const changed = shownTable(caret.id)
      const cell = caret.cell && table && changed && movedCell(table, changed, caret.cell)
      if (caret.id !== before?.id || !sameValue(cell ?? caret.cell, caret.cell)) {
        setEditing({ ...caret, ...(cell && { cell }), caret: { unscrolled: caret.caret } })
      }
    }
    endEditingIfGone(parts)
  }
  return sameRows(merged, next)
}

const shownTable = (id: string) => tableCellsOf(findBlock(getState().trees, id)?.block)

const replaceOutlines = (
  objectId: string,
  parts: readonly LoadedPart[],
  rows: readonly BlockRow[],
): void => {
  const trees = treesFromRows(rows)
  for (const { part, key, tree } of parts) {
    const found = trees.get(key)
    if (found) trees.set(key, keepEqualBlocks(tree, found))
    // An older version of a note may have had no line. There is one to write in all the same.
    else trees.set(key, part === "notes" ? unwrittenTree(objectId, part) : emptyTree)
  }
  replaceTreesQuietly(trees)
}

/** The editor follows the text of its block by itself, as long as there is one. */
const endEditingIfGone = (before: readonly LoadedPart[]): void => {
  const { editing, trees } = getState()
  if (!editing || !before.some(({ tree }) => tree.blocks.has(editing.id))) return
  if (!findBlock(trees, editing.id)) setEditing(null)
}
