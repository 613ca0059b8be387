/**
 * Turns edits of the loaded outlines into rows of the device database. Every block whose record
 * changed is marked, and shortly after the last change the marked blocks are written, one
 * transaction for each object.
 */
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
import { explainFailedWrite } from "./clearedStorage.ts"
import { pendingCreations } from "./creations.ts"
import { applyArgs, type ObjectWrite, waitingWrites } from "./objectWrites.ts"
import {
  addChanges,
  beginWriting,
  emptyLedger,
  endWriting,
  failWriting,
  type LineChange,
  type LineChanges,
  renameLines,
  type SaveLedger,
  storeElsewhere,
} from "./saveLedger.ts"
import { saysTheSame, unsavedWords, writeInCopies } from "./sharedLines.ts"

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

let ledger: SaveLedger = emptyLedger
/** The page goes on in memory only, and nothing is written any more. */
let hasEnded = false

/** The next write, and the latest time for it; null while nothing waits for a pause. */
let nextFlush: { readonly timer: ReturnType<typeof setTimeout>; readonly latest: number } | null =
  null
const inTurn = createQueue()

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
  noteWaiting()
  hasEnded = true
  ledger = { ...ledger, waiting: emptyLedger.waiting }
}

/** A page that is being closed has no time left for the database. */
const saveWhileLeaving = (): void => {
  if (hasEnded) return
  setPageLeft(true)
  noteWaiting()
  void flushSaves()
}

/** On a full disk Firefox has no room for the notes either: then only this page has what was typed. */
const holdPage = (event: Event): void => {
  if (hasEnded || savingOf(outlineStore.getState()) !== "error") return
  noteWaiting()
  if (!areWritesNoted()) event.preventDefault()
}

interface WaitingNote {
  readonly note: OwnWrite
  readonly writes: readonly ObjectWrite[]
  /** The outlines when the note was made. */
  readonly trees: OutlineState["trees"]
}

/** Keep what waits in local storage. The data store itself notes what it is asked to write. */
let waitingNotes: readonly WaitingNote[] = []

const noteWaiting = (): void => {
  followTakenNotes()
  const older = waitingNotes
  const { trees } = outlineStore.getState()
  waitingNotes = waitingWrites(ledger, trees).map(writes => ({
    note: noteWrite({ name: "apply", args: applyArgs(writes) }),
    writes,
    trees,
  }))
  for (const { note } of older) note.forget()
}

/**
 * After a failure another tab may have had room for what was noted. Later edits then build on what that tab
 * wrote, or its write would look like one of another device.
 */
const followTakenNotes = (): void => {
  for (const { note, writes, trees } of waitingNotes) {
    if (!note.isTaken()) continue
    for (const write of writes) ledger = storeElsewhere(ledger, write, trees)
  }
}

const markChanges: StateListener<OutlineState> = ({ trees }, previous, source) => {
  if (hasEnded || trees === previous.trees) return
  let marked = false
  for (const [key, tree] of trees) {
    const before = previous.trees.get(key)
    if (before?.blocks === tree.blocks) continue
    // An outline that was not there before was loaded, not edited.
    if (!before || source === "database") showUnsavedWords(key, tree)
    else if (addEdit(key, before, tree)) marked = true
  }
  if (!marked) return
  scheduleFlush()
  if (performance.now() < startMs) noteWaiting()
}

/** False when both outlines hold the same blocks. */
const addEdit = (key: string, before: BlockTree, after: BlockTree): boolean => {
  const changes = new Map<string, LineChange>()
  const written = new Map<string, Block>()
  diffMaps(before.blocks, after.blocks, (id, old, block) => {
    const isFolded = (old?.collapsed ?? false) !== (block?.collapsed ?? false)
    changes.set(id, { stored: old ?? null, ...(isFolded && { isFolded }) })
    if (old && block && !saysTheSame(old, block)) written.set(id, block)
  })
  if (!changes.size) return false
  // Otherwise its blocks would hang under parents that don't exist.
  if (before.isUnwritten) {
    for (const id of after.blocks.keys()) if (!changes.has(id)) changes.set(id, { stored: null })
  }
  ledger = addChanges(ledger, new Map([[key, changes]]))
  writeInAllNotes(key, written)
  return true
}

const writeInAllNotes = (from: string, written: ReadonlyMap<string, Block>): void => {
  const { trees } = outlineStore.getState()
  const copies = writeInCopies(trees, from, written, ledger.waiting.get(from))
  if (!copies.trees.size) return
  ledger = addChanges(ledger, copies.changes)
  outlineStore.setState({ trees: new Map([...trees, ...copies.trees]) }, "database")
}

/** For an outline from the database, which has yet to get what was written in another note. */
const showUnsavedWords = (key: string, shown: BlockTree): void => {
  for (const [from, changes] of [...ledger.writing, ...ledger.waiting]) {
    const tree = from === key ? undefined : outlineStore.getState().trees.get(from)
    if (tree) writeInAllNotes(from, unsavedWords(tree, changes, shown))
  }
}

const scheduleFlush = () => {
  setSaveState("unsaved")
  const now = Date.now()
  const latest = nextFlush?.latest ?? now + longestDelay
  clearTimeout(nextFlush?.timer)
  const timer = setTimeout(() => void flushSaves(), Math.min(flushDelay, latest - now))
  nextFlush = { timer, latest }
}

/** Writes what waits. A failure shows in the save state and in `hasUnsavedWork`. */
export const flushSaves = (): Promise<void> => {
  clearTimeout(nextFlush?.timer)
  nextFlush = null
  return inTurn(writeWaiting)
}

const writeWaiting = async (): Promise<void> => {
  if (!ledger.waiting.size) return
  setSaveState("saving")
  followTakenNotes()
  const { trees } = outlineStore.getState()
  const groups = waitingWrites(ledger, trees)
  ledger = beginWriting(ledger, trees)
  // All are asked for at once, so that a page that is being closed has them noted.
  const written: Promise<unknown>[] = []
  for (const writes of groups) written.push(writeObjects(writes, written.at(-1)))
  const noted = waitingNotes
  waitingNotes = []
  for (const { note } of noted) note.forget()
  const results = await Promise.allSettled(written)
  const failed = results.findIndex(({ status }) => status === "rejected")
  if (failed >= 0) {
    ledger = failWriting(ledger, idsOf(groups[failed]!))
    noteWaiting()
    const { reason } = results[failed] as PromiseRejectedResult
    return setSaveState("error", await explainFailedWrite(reason))
  }
  // An object that could not be saved meanwhile keeps its message.
  if (savingOf(outlineStore.getState()) !== "error") {
    setSaveState(ledger.waiting.size ? "unsaved" : "saved")
  }
  bumpDataVersion()
}

const idsOf = (writes: readonly ObjectWrite[]) => writes.map(({ objectId }) => objectId)

/** Nothing is written when `after`, the write before it, has failed. */
const writeObjects = async (
  writes: readonly ObjectWrite[],
  after: Promise<unknown> | undefined,
): Promise<void> => {
  await dataStore.apply({ ...applyArgs(writes), after })
  ledger = endWriting(ledger, idsOf(writes))
}

/** Whether anything that the user did is not yet in the database. */
export const hasUnsavedWork = (): boolean =>
  ledger.waiting.size > 0 || ledger.writing.size > 0 || pendingCreations.size > 0

/** The unsaved changes of an object, by the line's id. */
const changesOf = (objectId: string): readonly LineChanges[] => {
  const { trees } = outlineStore.getState()
  const keys = objectParts.map(part => treeKey(objectId, part)).filter(key => trees.has(key))
  return [ledger.writing, ledger.waiting].flatMap(changes =>
    keys.flatMap(key => changes.get(key) ?? []),
  )
}

/** The blocks of an object that the database has yet to get, and those whose fold it has to get. */
export const localEditMarks = (
  objectId: string,
): { readonly blocks: ReadonlySet<string>; readonly folds: ReadonlySet<string> } => {
  const changes = changesOf(objectId).flatMap(lines => [...lines])
  return {
    blocks: new Set(changes.map(([id]) => id)),
    folds: new Set(changes.flatMap(([id, { isFolded }]) => (isFolded ? id : []))),
  }
}

/** What the database has had of a block that is being saved. */
export const savedVersions = (objectId: string, id: string): readonly Block[] =>
  changesOf(objectId).flatMap(lines => lines.get(id)?.stored ?? [])

/** For blocks that go on under other ids, given by their old ones. */
export const renameMarks = (objectId: string, newIds: ReadonlyMap<string, string>): void => {
  ledger = renameLines(ledger, objectId, newIds)
}

/** While it stays the same, rows that were read before are as new as the outlines. */
export const endedWriteCount = (): number => ledger.version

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
  ledger = { ...ledger, version: ledger.version + 1 }
  if (replaced.size) dropHistory(replaced)
  bumpDataVersion()
}
