import { assignTemplateIds } from "#exchange/deterministicIds.ts"
import { type BlockRow, blockToRow } from "#exchange/rowMappers.ts"
import { treesFromRows } from "#exchange/treesFromRows.ts"
import { type BlockTree, extraParts, type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { blankSpecs, treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { keyOfMoment } from "#model/blocks/orderKeys.ts"
import { hasParts } from "#model/objects/classRegistry.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setTree, showInMain } from "#model/store/outlineStore.ts"
import { createStateStore, onceState, type StateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { endsWithin } from "#shared/lib/pause.ts"
import { createQueue } from "#shared/lib/queue.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { loadSpaceId, syncedSpaceId } from "../objects/datedLookup.ts"
import { partSkeleton } from "../objects/definitionStores.ts"
import { adoptSeededTree, isUntouchedPlaceholder } from "../objects/seedBody.ts"
import { createdHere, pendingCreations, seededHere } from "../saving/creations.ts"
import { replaceTreesQuietly } from "../saving/saveScheduler.ts"
import type { NoteUse } from "../store/blockRows.ts"
import { dataStore } from "../store/dataStore.ts"
import { isUnconfirmedNote } from "../sync/syncDatabase.ts"
import { isBodyKept } from "./bodyStream.ts"
import { bodyStreamHasSynced, waitForBodyForever } from "./bodySubscriptions.ts"
import { bodyUsageOf, countBodyOpen } from "./bodyUsage.ts"

/**
 * The blocks of a note are read from the device when the note is first shown. On a new device they
 * may have to come from the server first, and an empty line stands in for them until then.
 */

const { getState, setState } = outlineStore

const isLoaded = (key: string) => getState().trees.has(key)
const isObject = (objectId: string) => getState().objects.has(objectId)

// One after another

const inTurn = createQueue()

/**
 * Every step that reads blocks and puts them into the store runs in this queue, so that two steps
 * never mix. A step must not wait for another one. False when the step was skipped because a merge
 * is running, which loads outlines of its own.
 */
export const inLoadQueue = (step: () => Promise<void>): Promise<boolean> =>
  inTurn(async () => {
    if (getState().mergeBusy) return false
    await step()
    return true
  })

/**
 * As `inLoadQueue`, but a skipped step runs after the merge. The caller doesn't wait for it,
 * since it may be the merge itself.
 */
const loadInTurn = async (step: () => Promise<void>): Promise<void> => {
  if (await inLoadQueue(step)) return
  const isFree = ({ mergeBusy }: OutlineState) => !mergeBusy
  onceState(outlineStore, isFree, () => void loadInTurn(step).catch(() => {}))
}

/** Resolves when no step runs or waits. */
export const bodyLoadsEnd = inTurn.idle

const readRows = async (objectId: string): Promise<readonly BlockRow[]> =>
  (await dataStore.readBlocks({ objectId })).rows

// Notes

/**
 * The empty line that stands in for a missing body. Its sort key is of this moment, so that text
 * written in it comes after the lines that arrive later, also after those of a device that began
 * the same day's note earlier.
 */
const placeholderBody = (): BlockTree => {
  const now = Date.now()
  const tree = treeFromSpecs(blankSpecs, now)
  const [block] = tree.blocks.values()
  return { ...tree, blocks: tree.blocks.set(block!.id, { ...block!, sortKey: keyOfMoment(now) }) }
}

/** A line in a list leaves the note unloaded if its text would have to come from the server. */
export const loadBody = async (objectId: string, use: NoteUse = "opened"): Promise<void> => {
  await pendingCreations.get(objectId)?.catch(() => {})
  if (isLoaded(objectId)) {
    if (use === "line") return
    dataStore.keepBody({ objectId, opened: use === "opened" }).catch(() => {})
    countBodyOpen("memory")
    return
  }
  let bodyUnknown = false
  // The text that was written here may have left the device after its upload.
  if (createdHere.has(objectId) && !seededHere.has(objectId)) {
    // There is nothing to wait for, but from now on the device gets what others write in the note.
    dataStore.waitBody({ objectId, use }).catch(() => {})
  } else {
    const usage = bodyUsageOf(objectId)
    const answer = await dataStore.waitBody({ objectId, use })
    bodyUnknown = answer.bodyUnknown
    if (use === "line" && bodyUnknown) return
    countBodyOpen(answer.cached ? "cached" : "wait", usage)
  }
  await loadInTurn(() => readBody(objectId, bodyUnknown))
}

/** The rest of a text that is here in part is late after this time, and the page says so. */
const patienceMs = 2000

/**
 * Whether the whole text of the note is on this device, and not only lines that were written here.
 */
const isBodyHere = async (objectId: string): Promise<boolean> =>
  bodyStreamHasSynced(objectId) ||
  (await isUnconfirmedNote(objectId)) ||
  (await isBodyKept(objectId))

/** As `isBodyHere`, after waiting for the text for a while. */
export const wholeBodyArrives = async (objectId: string): Promise<boolean> =>
  (await isBodyHere(objectId)) || (await dataStore.settleBody({ objectId })).settled

const readBody = async (objectId: string, bodyUnknown: boolean): Promise<void> => {
  if (!isObject(objectId) || isLoaded(objectId)) return
  const found = treesFromRows(await readRows(objectId))
  if (!isObject(objectId)) return
  const isMissing = !found.has(objectId)
  if (isMissing) found.set(objectId, unwrittenTree(objectId, "notes"))
  // At once, since a later notice would push away the empty line.
  if (isMissing && bodyUnknown) setBodyMark(missingMarks, objectId, true)
  // Outlines that are loaded already stay: the user may have edited one meanwhile.
  setState(({ trees }) => ({ trees: new Map([...trees, ...found, ...trees]) }))
  if (!isMissing) {
    // Lines that were written in an earlier page, before the rest of the note had arrived, don't
    // make it whole.
    if (await isBodyHere(objectId)) return
    const late = setTimeout(() => setBodyMark(missingMarks, objectId, true), patienceMs)
    void scheduleReread(objectId, true).then(() => clearTimeout(late))
    return
  }
  if (!createdHere.has(objectId) || seededHere.has(objectId)) {
    void scheduleReread(objectId, bodyUnknown || createdHere.has(objectId))
  }
}

/** Shows the body when it arrives, unless the user has begun to write in the placeholder. */
const scheduleReread = async (objectId: string, waitsForSync: boolean): Promise<void> => {
  if (!waitsForSync && syncedSpaceId()) return
  setBodyMark(rereadMarks, objectId, true)
  try {
    if (waitsForSync) await waitForBodyForever(objectId)
    await loadSpaceId()
    await rereadPlaceholder(objectId)
  } catch {
    // The placeholder stays, and can be written in.
  } finally {
    setBodyMark(rereadMarks, objectId, false)
    setBodyMark(missingMarks, objectId, false)
  }
}

const rereadPlaceholder = (objectId: string) =>
  loadInTurn(async () => {
    if (!isUntouchedPlaceholder(objectId)) return
    const tree = treesFromRows(await readRows(objectId)).get(objectId)
    if (!tree) return
    adoptSeededTree(objectId, tree)
  })

// Parts

/**
 * The ids of the blocks depend on the object, so that two devices that open a new part make the
 * same blocks.
 */
const skeletonTree = (objectId: string, part: ObjectPart): BlockTree => {
  const salt = String(getState().objects.get(objectId)?.lastUpdated)
  const context = { objectId, part, templateLabel: `skeleton:${part}`, salt }
  return treeFromSpecs(assignTemplateIds(context, partSkeleton(part)), Date.now())
}

/** The outline to show when the database has none. It is written with the first edit. */
export const unwrittenTree = (objectId: string, part: ObjectPart): BlockTree => {
  const tree = part === "notes" ? placeholderBody() : skeletonTree(objectId, part)
  return { ...tree, isUnwritten: true }
}

export const loadPart = async (objectId: string, part: ObjectPart): Promise<void> => {
  await loadBody(objectId)
  if (extraParts.includes(part)) await loadInTurn(() => readPart(objectId, part))
}

const readPart = async (objectId: string, part: ObjectPart): Promise<void> => {
  const key = treeKey(objectId, part)
  const object = getState().objects.get(objectId)
  if (!object || !hasParts(object.objectClassId)) return
  if (!isLoaded(objectId) || isLoaded(key)) return
  const isInMemory = getState().saveState === "memory"
  const stored = isInMemory ? undefined : treesFromRows(await readRows(objectId)).get(key)
  if (!isObject(objectId) || isLoaded(key)) return
  const tree = stored ?? unwrittenTree(objectId, part)
  setTree(key, tree)
  if (!stored && !isInMemory) writeOnceSettled(objectId, part, tree).catch(() => {})
}

/** Waits for the whole body first, since another device may have written the part already. */
const writeOnceSettled = async (objectId: string, part: ObjectPart, tree: BlockTree) => {
  const { settled } = await dataStore.settleBody({ objectId })
  if (!settled) await waitForBodyForever(objectId)
  await writePartLater(objectId, part, tree)
}

/** Writes a part that is still as it was made, or shows the one that has arrived meanwhile. */
const writePartLater = (objectId: string, part: ObjectPart, tree: BlockTree) =>
  loadInTurn(async () => {
    const key = treeKey(objectId, part)
    const isUnwritten = () => getState().trees.get(key) === tree && isObject(objectId)
    if (!isUnwritten()) return
    const stored = treesFromRows(await readRows(objectId)).get(key)
    if (!isUnwritten()) return
    if (!stored) {
      const upserts = Array.from(tree.blocks.values(), block => blockToRow(block, objectId, part))
      await dataStore.apply({ objectId, upserts, deletes: [], quiet: true })
      if (!isUnwritten()) return
    }
    const { isUnwritten: _, ...written } = tree
    replaceTreesQuietly(new Map([[key, stored ?? written]]))
  })

// Opening

/**
 * How long the previous note may stay on screen. A note that is on the device is loaded by then.
 */
const OPEN_SWAP_MS = 150

/** Shows the note; resolves when its text is loaded. */
type ShowNote = () => Promise<void>

/**
 * Waits until the note is loaded, but no longer than the previous note may stay on screen. A loaded
 * note needs no wait.
 */
export const prepareNote = (
  objectId: string,
  showPage = () => showInMain(objectId),
): ShowNote | Promise<ShowNote> => {
  const load = reporter.timed("open note", "ui.load", () => loadBody(objectId))
  const show = async () => {
    if (isLoaded(objectId)) return showPage()
    setBodyMark(loadingMarks, objectId, true)
    try {
      showPage()
      await load
    } finally {
      setBodyMark(loadingMarks, objectId, false)
    }
  }
  return isLoaded(objectId) ? show : endsWithin(load, OPEN_SWAP_MS).then(() => show)
}

export const openNote = async (
  objectId: string,
  isWanted: () => boolean = () => true,
): Promise<void> => {
  const show = await prepareNote(objectId)
  if (isWanted()) await show()
}

// Loading states for the screens

/** Objects whose body is in a certain loading state. */
interface MarkedBodies {
  readonly ids: ReadonlySet<string>
}

type BodyMarks = StateStore<MarkedBodies>

const createMarks = (): BodyMarks => createStateStore<MarkedBodies>({ ids: new Set() })

/** Bodies that show a placeholder until they are read again. */
export const rereadMarks = createMarks()

/** Notes whose page is shown while their body loads. */
export const loadingMarks = createMarks()

/** Notes whose text, or a part of it, hasn't come from the server after a while. */
export const missingMarks = createMarks()

export const setBodyMark = (marks: BodyMarks, objectId: string, isSet: boolean): void =>
  marks.setState(({ ids }) => {
    if (ids.has(objectId) === isSet) return {}
    const next = new Set(ids)
    if (isSet) next.add(objectId)
    else next.delete(objectId)
    return { ids: next }
  })

/** Whether the shown text may be replaced by the real body at any moment. */
export const isBodyLoading = (objectId: string): boolean =>
  [loadingMarks, rereadMarks].some(marks => marks.getState().ids.has(objectId))

export const useIsBodyLoading = (objectId: string): boolean => {
  const loads = useStateStore(loadingMarks, ({ ids }) => ids.has(objectId))
  const isReread = useStateStore(rereadMarks, ({ ids }) => ids.has(objectId))
  return loads || isReread
}
