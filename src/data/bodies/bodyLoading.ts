import { assignTemplateIds } from "#exchange/deterministicIds.ts"
import { type BlockRow, blockToRow } from "#exchange/rowMappers.ts"
import { treesFromRows } from "#exchange/treesFromRows.ts"
import { type BlockTree, extraParts, type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { blankSpecs, treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { keyOfMoment } from "#model/blocks/orderKeys.ts"
import { translate } from "#model/i18n/translate.ts"
import { hasParts } from "#model/objects/classRegistry.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setTree, showInMain } from "#model/store/outlineStore.ts"
import { createStateStore, onceState, type StateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { createQueue } from "#shared/lib/queue.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { dismissToast, showToast } from "#shared/lib/toasts.ts"
import { loadSpaceId, syncedSpaceId } from "../objects/datedLookup.ts"
import { partSkeleton } from "../objects/definitionStores.ts"
import { adoptSeededTree, isUntouchedPlaceholder } from "../objects/seedBody.ts"
import { createdHere, pendingCreations, seededHere } from "../saving/creations.ts"
import { replaceTreesQuietly } from "../saving/saveScheduler.ts"
import { dataStore } from "../store/dataStore.ts"
import { createdHereNotBack } from "../sync/syncDatabase.ts"
import { isBodyKept } from "./bodyStream.ts"
import { bodyStreamHasSynced, waitForBodyForever } from "./bodySubscriptions.ts"
import { bodyUsageOf, countBodyOpen } from "./bodyUsage.ts"

/**
 * Notes are read from the device when they are first shown, and on a new device their blocks may
 * have to come from the server first. Until then an empty line stands in for them.
 */

const { getState, setState } = outlineStore

const isLoaded = (key: string) => getState().trees.has(key)
const isObject = (objectId: string) => getState().objects.has(objectId)

// One after another

const inTurn = createQueue()

/**
 * Whoever reads blocks and puts them into the store does it in here, so that two readers never mix.
 * A step must not wait for another one. False when it was left out, because a merge runs and brings
 * outlines of its own.
 */
export const inBodyLoadChain = (step: () => Promise<void>): Promise<boolean> =>
  inTurn(async () => {
    if (getState().mergeBusy) return false
    await step()
    return true
  })

/** What was left out follows after the merge. Nobody waits for that: the merge itself may have asked. */
const loadInTurn = async (step: () => Promise<void>): Promise<void> => {
  if (await inBodyLoadChain(step)) return
  const isFree = ({ mergeBusy }: OutlineState) => !mergeBusy
  onceState(outlineStore, isFree, () => void loadInTurn(step).catch(() => {}))
}

/** Resolves when no step runs or waits. */
export const bodyLoadsEnd = inTurn.idle

const readRows = async (objectId: string): Promise<readonly BlockRow[]> =>
  (await dataStore.readBlocks({ objectId })).rows

// Notes

/**
 * Lines that are written before those of the note are here follow them later. So do those of the device
 * that began a day's empty note after another.
 */
const placeholderBody = (): BlockTree => {
  const now = Date.now()
  const tree = treeFromSpecs(blankSpecs, now)
  const [block] = tree.blocks.values()
  return { ...tree, blocks: tree.blocks.set(block!.id, { ...block!, sortKey: keyOfMoment(now) }) }
}

const notCachedToast = "body-not-cached"

/** By then a line that has died is known to be dead, and the note itself says that it isn't here. */
const notCachedMs = 20_000

/** The notes whose text has yet to come to this device. */
const missingBodies = new Set<string>()

const isShown = (objectId: string): boolean =>
  [...getState().panes.values()].some(pane => pane.objectId === objectId)

/** Whoever has gone on to another note meanwhile would take it for that one's. */
const tellIfMissing = (objectId: string): void => {
  if (!missingBodies.has(objectId) || !isShown(objectId)) return
  showToast(translate("errors.bodyNotCached"), {
    kind: "info",
    id: notCachedToast,
    duration: notCachedMs,
  })
}

interface LoadBodyOptions {
  /** It shows within something else, as a hit, an embed or a preview: nobody opened the note itself. */
  readonly isNested?: boolean
}

export const loadBody = async (
  objectId: string,
  { isNested = false }: LoadBodyOptions = {},
): Promise<void> => {
  await pendingCreations.get(objectId)?.catch(() => {})
  if (isLoaded(objectId)) {
    if (!isNested) tellIfMissing(objectId)
    dataStore.keepBody({ objectId }).catch(() => {})
    countBodyOpen("memory")
    return
  }
  let bodyUnknown = false
  // What this page has written in it may have left the device after the upload.
  if (createdHere.has(objectId) && !seededHere.has(objectId)) {
    // Nothing can arrive, but from now on the device follows what others write into it.
    dataStore.waitBody({ objectId }).catch(() => {})
  } else {
    const usage = bodyUsageOf(objectId)
    const answer = await dataStore.waitBody({ objectId, isNested })
    bodyUnknown = answer.bodyUnknown
    countBodyOpen(answer.cached ? "cached" : "wait", usage)
  }
  await loadInTurn(() => readBody(objectId, bodyUnknown))
  if (!isNested) tellIfMissing(objectId)
}

/** Whether the whole text of a note is on this device, and not only what was written into it here. */
const isBodyHere = async (objectId: string): Promise<boolean> =>
  bodyStreamHasSynced(objectId) ||
  (await createdHereNotBack(objectId)) ||
  (await isBodyKept(objectId))

/** As `isBodyHere`, once it has had its time to come. */
export const wholeBodyArrives = async (objectId: string): Promise<boolean> =>
  (await isBodyHere(objectId)) || (await dataStore.settleBody({ objectId })).settled

const readBody = async (objectId: string, bodyUnknown: boolean): Promise<void> => {
  if (!isObject(objectId) || isLoaded(objectId)) return
  const found = treesFromRows(await readRows(objectId))
  if (!isObject(objectId)) return
  const isMissing = !found.has(objectId)
  if (isMissing) found.set(objectId, unwrittenTree(objectId, "notes"))
  // A part may have been made meanwhile, and edited.
  setState(({ trees }) => ({ trees: new Map([...trees, ...found, ...trees]) }))
  if (!isMissing) {
    // In an earlier page someone may have written into a note that wasn't here.
    if (!(await isBodyHere(objectId))) void scheduleReread(objectId, true)
    return
  }
  if (bodyUnknown) missingBodies.add(objectId)
  if (!createdHere.has(objectId) || seededHere.has(objectId)) {
    void scheduleReread(objectId, bodyUnknown || createdHere.has(objectId))
  }
}

/** Shows the body that arrives later, unless someone has begun to write in its place. */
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
  }
}

const rereadPlaceholder = (objectId: string) =>
  loadInTurn(async () => {
    if (missingBodies.delete(objectId)) dismissToast(notCachedToast)
    if (!isUntouchedPlaceholder(objectId)) return
    const tree = treesFromRows(await readRows(objectId)).get(objectId)
    if (!tree) return
    adoptSeededTree(objectId, tree)
  })

// Parts

/** Two devices that open a part of the same object make the same blocks. */
const skeletonTree = (objectId: string, part: ObjectPart): BlockTree => {
  const salt = String(getState().objects.get(objectId)?.lastUpdated)
  const context = { objectId, part, templateLabel: `skeleton:${part}`, salt }
  return treeFromSpecs(assignTemplateIds(context, partSkeleton(part)), Date.now())
}

/** What is shown where the database has nothing. It is written with the first edit. */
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

/** Another device may have written the part already, which shows only when the body is here. */
const writeOnceSettled = async (objectId: string, part: ObjectPart, tree: BlockTree) => {
  const { settled } = await dataStore.settleBody({ objectId })
  if (!settled) await waitForBodyForever(objectId)
  await writePartLater(objectId, part, tree)
}

/** Writes a part that nobody has edited, or shows the one that arrived meanwhile. */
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

/** How long the note before may stay on screen; the next one is there by then when it is on the device. */
const OPEN_SWAP_MS = 150

/** Puts the note into the main pane; resolves when its text is there, too. */
type ShowNote = () => Promise<void>

/** Waits for the note as long as the one before may stay, if it has to wait at all. */
export const prepareNote = (objectId: string): ShowNote | Promise<ShowNote> => {
  const load = reporter.timed("open note", "ui.load", () => loadBody(objectId))
  const show = async () => {
    if (isLoaded(objectId)) {
      showInMain(objectId)
      return tellIfMissing(objectId)
    }
    setBodyMark(loadingMarks, objectId, true)
    try {
      showInMain(objectId)
      await load
    } finally {
      setBodyMark(loadingMarks, objectId, false)
    }
  }
  return isLoaded(objectId) ? show : endsOrIsLate(load).then(() => show)
}

export const openNote = async (
  objectId: string,
  isWanted: () => boolean = () => true,
): Promise<void> => {
  const show = await prepareNote(objectId)
  if (isWanted()) await show()
}

const endsOrIsLate = (load: Promise<void>): Promise<void> =>
  new Promise((resolve, reject) => {
    const timer = setTimeout(resolve, OPEN_SWAP_MS)
    load.then(resolve, reject).finally(() => clearTimeout(timer))
  })

// What the screens show of it

/** Objects whose body is in a passing state that the screens show. */
interface MarkedBodies {
  readonly ids: ReadonlySet<string>
}

type BodyMarks = StateStore<MarkedBodies>

const createMarks = (): BodyMarks => createStateStore<MarkedBodies>({ ids: new Set() })

/** Bodies that show a placeholder until they are read again. */
export const rereadMarks = createMarks()

/** Notes that the main pane shows while their body loads. */
export const loadingMarks = createMarks()

export const setBodyMark = (marks: BodyMarks, objectId: string, isSet: boolean): void =>
  marks.setState(({ ids }) => {
    if (ids.has(objectId) === isSet) return {}
    const next = new Set(ids)
    if (isSet) next.add(objectId)
    else next.delete(objectId)
    return { ids: next }
  })

/** What stands there may give way to the real body at any time. */
export const isBodyLoading = (objectId: string): boolean =>
  [loadingMarks, rereadMarks].some(marks => marks.getState().ids.has(objectId))

export const useIsBodyLoading = (objectId: string): boolean => {
  const loads = useStateStore(loadingMarks, ({ ids }) => ids.has(objectId))
  const isReread = useStateStore(rereadMarks, ({ ids }) => ids.has(objectId))
  return loads || isReread
}
