/**
 * Saves the edits of the loaded outlines in the device database. Every changed line is entered in
 * the ledger, and shortly after the last change the waiting lines are written.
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
import { explainFailedWrite, hasLostStorage, isStorageLost } from "../store/lostStorage.ts"
import {
  areTooMany,
  areWritesRecorded,
  type OwnWrite,
  recordWrite,
  setPageHidden,
} from "../store/recordedWrites.ts"
import { setHindrance } from "../store/writingPages.ts"
import { onDamage } from "../sync/syncDatabase.ts"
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
 * The longest time that an edit waits while the user types without a pause. After a crash of the
 * device it would be lost, since browsers write local storage to the disk seconds later.
 */
const longestDelay = 1000

let ledger: SaveLedger = emptyLedger
/** The page goes on in memory only, and writes nothing more. */
let hasEnded = false

/** The planned write, and the latest time for it. Null if none is planned. */
let nextFlush: { readonly timer: ReturnType<typeof setTimeout>; readonly latest: number } | null =
  null
const inTurn = createQueue()

/** Called when the page is opened, once the database is open. */
export const watchTreeChanges = (): void => {
  outlineStore.subscribe(trackChanges)
  void isStorageLost()
  onDamage(() => void isStorageLost())
  const close = () => {
    saveBeforeEnd()
    setHindrance("ends", true)
  }
  atPageEnd("save", close, saveBeforeEnd)
  globalThis.addEventListener?.("pageshow", () => {
    setHindrance("ends", false)
    setPageHidden(false)
  })
  globalThis.addEventListener?.("beforeunload", holdPage)
  // The user may go to another tab and write on there.
  globalThis.addEventListener?.("blur", () => void flushSaves())
  globalThis.document?.addEventListener("visibilitychange", () => {
    if (document.visibilityState !== "visible") return
    setPageHidden(false)
    // The user may have cleared the site's data in another tab.
    void isStorageLost()
  })
}

/**
 * Called when the page goes on in memory only. The edits that the database couldn't take are
 * recorded for the next page, and later ones are not saved.
 */
export const endSaving = async (): Promise<void> => {
  await flushSaves()
  // The user may have typed on during the last write.
  recordWaiting()
  hasEnded = true
  ledger = { ...ledger, waiting: emptyLedger.waiting }
}

/**
 * The browser may end the page before the database has written, so the edits are also recorded in
 * local storage.
 */
const saveBeforeEnd = (): void => {
  if (hasEnded) return
  setPageHidden(true)
  recordWaiting()
  void flushSaves()
}

/**
 * Asks the user before the page closes if its edits can't be written. On a full disk, local storage only
 * seems to take their records: Firefox has them in memory, and no later page gets them.
 */
const holdPage = (event: Event): void => {
  if (hasEnded || savingOf(outlineStore.getState()) !== "error" || !hasUnsavedWork()) return
  recordWaiting()
  if (!hasLostStorage() || !areWritesRecorded()) event.preventDefault()
}

interface WaitingRecord {
  readonly record: OwnWrite
  readonly writes: readonly ObjectWrite[]
  /** The outlines when the record was made. */
  readonly trees: OutlineState["trees"]
}

/** The records of the waiting edits in local storage. */
let waitingRecords: readonly WaitingRecord[] = []

const recordWaiting = (): void => {
  adoptTakenWrites()
  const replaces = waitingRecords.map(({ record }) => record)
  const { trees } = outlineStore.getState()
  waitingRecords = waitingWrites(ledger, trees).map(writes => ({
    record: recordWrite({ name: "apply", args: applyArgs(writes) }, { replaces }),
    writes,
    trees,
  }))
  for (const record of replaces) record.forget()
}

/**
 * After a failed write another tab may have written the recorded edits. They then count as stored
 * here. Otherwise the rows of that tab would look like edits of another device.
 */
const adoptTakenWrites = (): void => {
  for (const { record, writes, trees } of waitingRecords) {
    if (!record.isTaken()) continue
    for (const write of writes) ledger = storeElsewhere(ledger, write, trees)
  }
}

const trackChanges: StateListener<OutlineState> = ({ trees }, previous, source) => {
  if (hasEnded || trees === previous.trees) return
  let marked = false
  for (const [key, tree] of trees) {
    const before = previous.trees.get(key)
    if (before?.blocks === tree.blocks) continue
    // The outline was loaded and not edited.
    if (!before || source === "database") showUnsavedWords(key, tree)
    else if (addEdit(key, before, tree)) marked = true
  }
  if (!marked) return
  scheduleFlush()
  // Browsers close a tab without telling its page when that is busy for half a second.
  const lines = [...ledger.waiting.values()].reduce((sum, { size }) => sum + size, 0)
  if (!areTooMany(lines)) recordWaiting()
}

/** Returns false if both outlines have the same blocks. */
const addEdit = (key: string, before: BlockTree, after: BlockTree): boolean => {
  const changes = new Map<string, LineChange>()
  const written = new Map<string, Block>()
  diffMaps(before.blocks, after.blocks, (id, old, block) => {
    const isFolded = (old?.collapsed ?? false) !== (block?.collapsed ?? false)
    changes.set(id, { stored: old ?? null, ...(isFolded && { isFolded }) })
    if (old && block && !saysTheSame(old, block)) written.set(id, block)
  })
  if (!changes.size) return false
  // A body that was never saved is written whole. Otherwise the parents of the edited lines would
  // be missing.
  if (before.isUnwritten) {
    for (const id of after.blocks.keys()) if (!changes.has(id)) changes.set(id, { stored: null })
  }
  ledger = addChanges(ledger, new Map([[key, changes]]))
  writeInOtherNotes(key, written)
  return true
}

const writeInOtherNotes = (from: string, written: ReadonlyMap<string, Block>): void => {
  const { trees } = outlineStore.getState()
  const copies = writeInCopies(trees, from, written, ledger.waiting.get(from))
  if (!copies.trees.size) return
  ledger = addChanges(ledger, copies.changes)
  outlineStore.setState({ trees: new Map([...trees, ...copies.trees]) }, "database")
}

/**
 * Adds the unsaved words of other notes to an outline from the database that shares lines with
 * them.
 */
const showUnsavedWords = (key: string, shown: BlockTree): void => {
  for (const [from, changes] of [...ledger.writing, ...ledger.waiting]) {
    const tree = from === key ? undefined : outlineStore.getState().trees.get(from)
    if (tree) writeInOtherNotes(from, unsavedWords(tree, changes, shown))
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

/** Writes the waiting edits. If that fails, the save state and `hasUnsavedWork` tell. */
export const flushSaves = (): Promise<void> => {
  clearTimeout(nextFlush?.timer)
  nextFlush = null
  return inTurn(writeWaiting)
}

const writeWaiting = async (): Promise<void> => {
  if (!ledger.waiting.size) return
  setSaveState("saving")
  recordWaiting()
  const records = waitingRecords
  waitingRecords = []
  ledger = beginWriting(ledger, outlineStore.getState().trees)
  const written: Promise<unknown>[] = []
  for (const each of records) written.push(writeRecorded(each, written.at(-1)))
  const results = await Promise.allSettled(written)
  const failed = results.findIndex(({ status }) => status === "rejected")
  if (failed >= 0) {
    ledger = failWriting(ledger, idsOf(records[failed]!))
    waitingRecords = [...records.slice(failed), ...waitingRecords]
    recordWaiting()
    const { reason } = results[failed] as PromiseRejectedResult
    return setSaveState("error", await explainFailedWrite(reason))
  }
  // The error of an object that could not be saved meanwhile stays.
  if (savingOf(outlineStore.getState()) !== "error") {
    setSaveState(ledger.waiting.size ? "unsaved" : "saved")
  }
  bumpDataVersion()
}

const idsOf = ({ writes }: WaitingRecord) => writes.map(({ objectId }) => objectId)

/** Nothing is written if `after`, the previous write, has failed. */
const writeRecorded = async (
  waiting: WaitingRecord,
  after: Promise<unknown> | undefined,
): Promise<void> => {
  const { record, writes } = waiting
  await dataStore.apply({ ...applyArgs(writes), after, record })
  ledger = endWriting(ledger, idsOf(waiting))
}

/** Whether an edit or a new object is not in the database yet. */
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

/**
 * The lines of an object that have unsaved edits, and those of them that were folded or unfolded.
 */
export const unsavedEdits = (
  objectId: string,
): { readonly blocks: ReadonlySet<string>; readonly folds: ReadonlySet<string> } => {
  const changes = changesOf(objectId).flatMap(lines => [...lines])
  return {
    blocks: new Set(changes.map(([id]) => id)),
    folds: new Set(changes.flatMap(([id, { isFolded }]) => (isFolded ? id : []))),
  }
}

/** The stored versions of a line that has unsaved edits. */
export const savedVersions = (objectId: string, id: string): readonly Block[] =>
  changesOf(objectId).flatMap(lines => lines.get(id)?.stored ?? [])

/** Gives unsaved lines other ids. The keys of the map are the old ids. */
export const renameUnsavedLines = (objectId: string, newIds: ReadonlyMap<string, string>): void => {
  ledger = renameLines(ledger, objectId, newIds)
}

/** If this is the same as before rows were read, the rows are as new as the outlines. */
export const storedVersion = (): number => ledger.version

/**
 * Puts outlines from the database into the store, by tree key. The undo steps of replaced outlines
 * no longer fit and are dropped.
 */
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
