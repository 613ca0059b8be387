/**
 * Turns edits of the loaded outlines into rows of the device database. Every block whose record
 * changed is marked, and shortly after the last change the marked blocks are written, one
 * transaction for each object.
 */
import { type BlockRow, blockToRow } from "#exchange/rowMappers.ts"
import {
  type Block,
  type BlockTree,
  objectParts,
  parseTreeKey,
  treeKey,
} from "#model/blocks/block.ts"
import { type OutlineState, savingOf, selectionState } from "#model/store/outlineState.ts"
import {
  bumpDataVersion,
  dropHistory,
  outlineStore,
  setSaveState,
} from "#model/store/outlineStore.ts"
import type { StateListener } from "#model/store/stateStore.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { diffMaps } from "#shared/lib/persistentMap.ts"
import { createQueue } from "#shared/lib/queue.ts"
import { dataStore } from "../store/dataStore.ts"
import { areWritesNoted, noteWrite, type OwnWrite, setPageLeft } from "../store/writeJournal.ts"
import { setHindrance } from "../store/writingPages.ts"
import { type BlockMarks, marksOf } from "./blockMarks.ts"
import { explainFailedWrite } from "./clearedStorage.ts"
import { pendingCreations } from "./creations.ts"
import { saysTheSame, showUnsavedWords, writeInAllNotes } from "./sharedLines.ts"

const flushDelay = 300
/**
 * Whoever types on without a pause loses no more than this in a crash. Local storage would keep less:
 * the browser writes it to the disk seconds later.
 */
const longestDelay = 1000
/**
 * So long a page may be busy with its start. When it is closed then, browsers soon end it without a word,
 * so that what is typed has to be noted with each letter.
 */
const startMs = 20_000

/** Changed since they were last written. */
const dirtyBlocks: BlockMarks = new Map()
/** Taken by the running flush, until the database has them. */
const inWriting: BlockMarks = new Map()

/** Objects whose last write failed. Others come first, so that one can't keep them all from being saved. */
const failing = new Set<string>()

/** By tree key and block id: the number of the last fold that is not yet written. */
const foldMarks = new Map<string, Map<string, number>>()
let foldCount = 0

let hasEnded = false

let timer: ReturnType<typeof setTimeout> | undefined
/** When the oldest change that waits for the timer has to be written; null while none does. */
let latestFlush: number | null = null
const inTurn = createQueue()
let endedWrites = 0

/** For the open sequence, once the database is open and the first data is loaded. */
export const watchTreeChanges = (): void => {
  outlineStore.subscribe(markChanges)
  const close = () => {
    saveWhileLeaving()
    setHindrance("ends", true)
  }
  atPageEnd("save", close, saveWhileLeaving)
  globalThis.addEventListener?.("pageshow", () => {
    setHindrance("ends", false)
    setPageLeft(false)
  })
  globalThis.addEventListener?.("beforeunload", holdPage)
  globalThis.document?.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") setPageLeft(false)
  })
}

/**
 * For a page that goes on in memory only. What the database doesn't take any more waits for the next
 * page, and the outlines that now come into the store are none of the database's.
 */
export const endSaving = async (): Promise<void> => {
  await flushSaves()
  // Someone may have gone on typing meanwhile.
  noteDirtyBlocks()
  hasEnded = true
  dirtyBlocks.clear()
}

/** A page that is being closed has no time left for the database. */
const saveWhileLeaving = (): void => {
  if (hasEnded) return
  setPageLeft(true)
  noteDirtyBlocks()
  void flushSaves()
}

/** On a full disk Firefox has no room for the notes either: then only this page has what was typed. */
const holdPage = (event: Event): void => {
  if (hasEnded || savingOf(outlineStore.getState()) !== "error") return
  noteDirtyBlocks()
  if (!areWritesNoted()) event.preventDefault()
}

interface DirtyNote {
  readonly note: OwnWrite
  readonly writes: readonly ObjectWrite[]
  /** As they were noted. */
  readonly trees: OutlineState["trees"]
}

/** What is marked and not yet asked of the data store, which notes down by itself what it is asked. */
let dirtyNotes: readonly DirtyNote[] = []

const noteDirtyBlocks = (): void => {
  followTakenNotes()
  const older = dirtyNotes
  const { trees } = outlineStore.getState()
  dirtyNotes = together(objectWrites(dirtyBlocks)).map(writes => ({
    note: noteWrite({ name: "apply", args: applyArgs(writes) }),
    writes,
    trees,
  }))
  for (const { note } of older) note.forget()
}

/**
 * After a failure another tab may have had room for what was noted. What was typed since then goes on
 * from there, or it would pass for a line of somebody else.
 */
const followTakenNotes = (): void => {
  for (const { note, writes, trees } of dirtyNotes) {
    if (!note.isTaken()) continue
    for (const { ids, keys } of writes) {
      for (const key of keys) {
        const marks = dirtyBlocks.get(key)
        const { blocks } = trees.get(key)!
        for (const id of ids) if (marks?.has(id)) marks.set(id, blocks.get(id) ?? null)
      }
    }
  }
}

const markChanges: StateListener<OutlineState> = ({ trees }, previous, source) => {
  if (hasEnded || trees === previous.trees) return
  let marked = false
  for (const [key, tree] of trees) {
    const before = previous.trees.get(key)
    if (before?.blocks === tree.blocks) continue
    // An outline that was not there before was loaded, not edited.
    if (!before || source === "database") showUnsavedWords(key, tree, dirtyBlocks, inWriting)
    else if (markEdit(key, before, tree)) marked = true
  }
  if (!marked) return
  scheduleFlush()
  if (performance.now() < startMs) noteDirtyBlocks()
}

/** False when both outlines hold the same blocks. */
const markEdit = (key: string, before: BlockTree, after: BlockTree): boolean => {
  let changed = false
  const written = new Map<string, Block>()
  diffMaps(before.blocks, after.blocks, (id, old, block) => {
    changed = true
    const marks = marksOf(dirtyBlocks, key)
    if (!marks.has(id)) marks.set(id, old ?? null)
    if (old && block && !saysTheSame(old, block)) written.set(id, block)
    if ((old?.collapsed ?? false) === (block?.collapsed ?? false)) return
    marksOf(foldMarks, key).set(id, ++foldCount)
  })
  // Otherwise its blocks would hang under parents that don't exist.
  if (changed && before.isUnwritten) {
    const marks = marksOf(dirtyBlocks, key)
    for (const id of after.blocks.keys()) if (!marks.has(id)) marks.set(id, null)
  }
  writeInAllNotes(key, written, dirtyBlocks)
  return changed
}

const scheduleFlush = (): void => {
  setSaveState("unsaved")
  clearTimeout(timer)
  const now = Date.now()
  latestFlush ??= now + longestDelay
  timer = setTimeout(() => void flushSaves(), Math.min(flushDelay, latestFlush - now))
}

/** Writes what is marked. A failure shows in the save state and in `hasUnsavedWork`. */
export const flushSaves = (): Promise<void> => {
  clearTimeout(timer)
  latestFlush = null
  return inTurn(writeDirtyBlocks)
}

const writeDirtyBlocks = async (): Promise<void> => {
  if (!dirtyBlocks.size) return
  const lastFold = foldCount
  setSaveState("saving")
  followTakenNotes()
  const groups = together(objectWrites(dirtyBlocks))
  const { trees } = outlineStore.getState()
  for (const [key, marks] of dirtyBlocks) if (trees.has(key)) inWriting.set(key, marks)
  dirtyBlocks.clear()
  // All are asked for at once, so that a page that is being closed has them noted.
  const written: Promise<unknown>[] = []
  for (const writes of groups) written.push(writeObjects(writes, lastFold, written.at(-1)))
  const noted = dirtyNotes
  dirtyNotes = []
  for (const { note } of noted) note.forget()
  const results = await Promise.allSettled(written)
  const failed = results.findIndex(({ status }) => status === "rejected")
  if (failed >= 0) {
    for (const { objectId } of groups[failed]!) {
      // The last to fail waits longest.
      failing.delete(objectId)
      failing.add(objectId)
    }
    for (const [key, marks] of inWriting) {
      const dirty = marksOf(dirtyBlocks, key)
      for (const [id, stored] of marks) dirty.set(id, stored)
    }
    inWriting.clear()
    noteDirtyBlocks()
    const { reason } = results[failed] as PromiseRejectedResult
    return setSaveState("error", await explainFailedWrite(reason))
  }
  // An object that could not be saved meanwhile keeps its message.
  if (savingOf(outlineStore.getState()) !== "error") {
    setSaveState(dirtyBlocks.size ? "unsaved" : "saved")
  }
  bumpDataVersion()
}

/**
 * Objects between which blocks went are written in one transaction. Else the server, which lets blocks
 * follow their parent, would take along those that had left it or were deleted before it went.
 */
const together = (writes: readonly ObjectWrite[]): ObjectWrite[][] => {
  let groups: ObjectWrite[][] = []
  for (const write of writes) {
    const isLinked = (group: ObjectWrite[]) =>
      group.some(({ ids }) => [...ids].some(id => write.ids.has(id)))
    const linked = groups.filter(isLinked)
    groups = [...groups.filter(group => !linked.includes(group)), [...linked.flat(), write]]
  }
  return groups
}

const applyArgs = (writes: readonly ObjectWrite[]) => {
  const [{ objectId, deletes }, ...others] = writes as [ObjectWrite, ...ObjectWrite[]]
  return {
    objectId,
    deletes,
    others: others.map(other => ({ objectId: other.objectId, deletes: other.deletes })),
    upserts: writes.flatMap(write => write.upserts),
    seen: writes.flatMap(write => write.seen),
  }
}

/** Nothing is written when `after`, the write before it, has failed. */
const writeObjects = async (
  writes: readonly ObjectWrite[],
  lastFold: number,
  after: Promise<unknown> | undefined,
): Promise<void> => {
  await dataStore.apply({ ...applyArgs(writes), after })
  endedWrites++
  for (const { objectId, keys } of writes) {
    failing.delete(objectId)
    for (const key of keys) {
      inWriting.delete(key)
      clearFoldMarks(key, lastFold)
    }
  }
}

interface ObjectWrite {
  readonly objectId: string
  /** All that is marked, also what went to another object. */
  readonly ids: Set<string>
  readonly keys: string[]
  readonly upserts: BlockRow[]
  readonly deletes: string[]
  /** The same blocks before they were edited. */
  readonly seen: BlockRow[]
}

/** Blocks by id, as they were where they were edited or taken away. */
const rowsBeforeEdits = (marked: BlockMarks): ReadonlyMap<string, BlockRow> => {
  const rows = new Map<string, BlockRow>()
  for (const [key, marks] of marked) {
    const { objectId, part } = parseTreeKey(key)
    for (const [id, stored] of marks) if (stored) rows.set(id, blockToRow(stored, objectId, part))
  }
  return rows
}

/** One write for each object with marks, as its outlines are now. */
const objectWrites = (marked: BlockMarks): ObjectWrite[] => {
  const { trees } = outlineStore.getState()
  const before = rowsBeforeEdits(marked)
  const writes = new Map<string, ObjectWrite>()
  for (const [key, marks] of marked) {
    // The object is gone, and its rows with it.
    if (!trees.has(key)) continue
    const { objectId, part } = parseTreeKey(key)
    const write = writes.get(objectId) ?? {
      objectId,
      keys: [],
      ids: new Set(),
      upserts: [],
      deletes: [],
      seen: [],
    }
    writes.set(objectId, write)
    write.keys.push(key)
    for (const [id, stored] of marks) {
      write.ids.add(id)
      // One that is new here may have come from another object.
      const row = stored ? blockToRow(stored, objectId, part) : before.get(id)
      if (row && (stored || row.object_id !== objectId)) write.seen.push(row)
    }
  }
  // What went to another object is only moved there, and what stands in two of them is written once.
  const kept = new Set<string>()
  for (const { objectId, ids, upserts } of writes.values()) {
    const rowOf = currentRows(objectId, trees)
    for (const id of ids) {
      const row = kept.has(id) ? null : rowOf(id)
      if (!row) continue
      upserts.push(row)
      kept.add(id)
    }
  }
  for (const { ids, deletes } of writes.values()) {
    // What came and went here since the last write was never stored: a row of that id is somebody else's.
    for (const id of ids) if (!kept.has(id) && before.has(id)) deletes.push(id)
  }
  const failed = [...failing]
  /** Text that went to another object is written there before it goes here. */
  const order = ({ objectId, deletes }: ObjectWrite) =>
    (failed.indexOf(objectId) + 1) * 2 + Number(deletes.length > 0)
  return [...writes.values()]
    .sort((a, b) => order(a) - order(b))
    .map(write => {
      const written = new Set([...write.deletes, ...write.upserts.map(({ id }) => id)])
      return { ...write, seen: write.seen.filter(({ id }) => written.has(id)) }
    })
}

/** The row of a block in whichever part it is now; null when it is in none. */
const currentRows = (objectId: string, trees: OutlineState["trees"]) => {
  const parts = objectParts.flatMap(part => {
    const tree = trees.get(treeKey(objectId, part))
    return tree ? [{ part, blocks: tree.blocks }] : []
  })
  return (id: string): BlockRow | null => {
    const place = parts.find(({ blocks }) => blocks.has(id))
    return place ? blockToRow(place.blocks.get(id)!, objectId, place.part) : null
  }
}

/** Folds that came after the flush had begun stay marked. */
const clearFoldMarks = (key: string, lastFold: number): void => {
  const marks = foldMarks.get(key)
  if (!marks) return
  for (const [id, fold] of marks) if (fold <= lastFold) marks.delete(id)
  if (!marks.size) foldMarks.delete(key)
}

/** Whether anything that the user did is not yet in the database. */
export const hasUnsavedWork = (): boolean =>
  dirtyBlocks.size > 0 || inWriting.size > 0 || pendingCreations.size > 0

/** The blocks of an object that the database has yet to get, and those whose fold it has to get. */
export const localEditMarks = (
  objectId: string,
): { readonly blocks: ReadonlySet<string>; readonly folds: ReadonlySet<string> } => {
  const { trees } = outlineStore.getState()
  const keys = objectParts.map(part => treeKey(objectId, part)).filter(key => trees.has(key))
  const idsIn = (marks: ReadonlyMap<string, { keys(): Iterable<string> }>) =>
    keys.flatMap(key => [...(marks.get(key)?.keys() ?? [])])
  return {
    blocks: new Set([...idsIn(dirtyBlocks), ...idsIn(inWriting)]),
    folds: new Set(idsIn(foldMarks)),
  }
}

/** What the database has had of a block that is being saved. */
export const savedVersions = (objectId: string, id: string): readonly Block[] =>
  objectParts.flatMap(part =>
    [inWriting, dirtyBlocks].flatMap(marks => marks.get(treeKey(objectId, part))?.get(id) ?? []),
  )

/** For blocks that go on under other ids, given by their old ones. */
export const renameMarks = (objectId: string, newIds: ReadonlyMap<string, string>): void => {
  for (const part of objectParts) {
    const key = treeKey(objectId, part)
    const folds = foldMarks.get(key)
    const marks = [dirtyBlocks.get(key), inWriting.get(key)]
    for (const [id, newId] of newIds) {
      for (const each of marks) {
        const stored = each?.get(id)
        if (stored !== undefined && each?.delete(id))
          each.set(newId, stored && { ...stored, id: newId })
      }
      const fold = folds?.get(id)
      if (fold !== undefined && folds?.delete(id)) folds.set(newId, fold)
    }
  }
}

/**
 * Rises whenever a write of blocks has ended or stored ones were shown. Rows that were read before
 * may be older than the outline, though nothing is marked any more: read them again.
 */
export const endedWriteCount = (): number => endedWrites

/** Puts outlines from the database into the store, by tree key. Their steps of undo no longer fit. */
export const replaceTreesQuietly = (trees: ReadonlyMap<string, BlockTree>): void => {
  const { trees: loaded, panes, selection } = outlineStore.getState()
  const next = new Map(loaded)
  const replaced = new Set<string>()
  for (const [key, tree] of trees) {
    const known = loaded.get(key)
    if (known === tree) continue
    if (known && known.blocks !== tree.blocks) replaced.add(parseTreeKey(key).objectId)
    next.set(key, tree)
  }
  outlineStore.setState(
    { trees: next, ...(selection && selectionState({ panes, trees: next }, selection)) },
    "database",
  )
  endedWrites++
  if (replaced.size) dropHistory(replaced)
  bumpDataVersion()
}
