/** What pages could not write before they were closed is taken up by the next one, or by another tab. */
import { outlineStore, setSaveState } from "#model/store/outlineStore.ts"
import { pause } from "#shared/lib/pause.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { classJournal, saveLeftClasses } from "../objects/classes.ts"
import { resumeCreation } from "../objects/createObject.ts"
import { favoritesJournal, saveLeftFavorites } from "../objects/favorites.ts"
import { saveLeftRecords } from "../objects/recordChanges.ts"
import { safeLocalStorage } from "../prefs/localValues.ts"
import { treesFromRows } from "../rows/treesFromRows.ts"
import { hasUnsavedWork, localEditMarks, replaceTreesQuietly } from "../saving/saveScheduler.ts"
import { leftEdits, restoreUnsavedEdits } from "../saving/unsavedEdits.ts"
import { recordJournal } from "../saving/unwrittenRecords.ts"
import { writeFailure } from "../saving/writeFailure.ts"
import { dataStore } from "../store/dataStore.ts"

/** A note made anew may have to ask other devices first. */
const takeUpLimitMs = 500

/**
 * For the open sequence, once the first data is loaded and edits are being saved. What was typed last
 * should be there from the first moment on, so the first note waits for this, but not for long.
 */
export const watchLeftWork = async (): Promise<void> => {
  globalThis.addEventListener?.("storage", takeUpOtherTab)
  await Promise.race([takeUpLeftWork(), pause(takeUpLimitMs)])
}

const isInMemory = () => outlineStore.getState().saveState === "memory"

/** They may belong to outlines that are loaded already. */
const showRestoredEdits = async (): Promise<boolean> => {
  for (const objectId of await restoreUnsavedEdits(resumeCreation)) {
    const { rows } = await dataStore.readBlocks({ objectId })
    if (isInMemory()) return false
    const { trees } = outlineStore.getState()
    const restored = [...treesFromRows(rows)].filter(([key]) => trees.has(key))
    if (!localEditMarks(objectId).blocks.size) replaceTreesQuietly(new Map(restored))
  }
  return true
}

/** Changes of a new object wait until it is written. */
const saveLeftObjects = async () => (await showRestoredEdits()) && saveLeftRecords()

/** Each answers whether all is written. */
const steps = [saveLeftClasses, saveLeftObjects, saveLeftFavorites]

/** After a failure, perhaps of a full disk. */
const retryMs = 30_000
let retry: ReturnType<typeof setTimeout> | undefined
let hasFailed = false

const takeUpAll = async (): Promise<void> => {
  const isRetry = retry !== undefined
  clearTimeout(retry)
  retry = undefined
  let isDone = true
  for (const step of steps) {
    // Nothing would be written, and the next page has to find it.
    if (isInMemory()) return
    try {
      if (!(await step())) isDone = false
    } catch (error) {
      if (!hasFailed) reporter.reportError(error, { op: "takeUpLeftWork" })
      hasFailed = true
      isDone = false
      setSaveState("error", writeFailure(error))
    }
  }
  if (!isDone) retry = setTimeout(takeUpLeftWork, retryMs)
  else if (isRetry && !hasUnsavedWork()) setSaveState("saved")
}

let lastTakeUp = Promise.resolve()

/** One after the other: what a running one shows already may not be written yet. */
export const takeUpLeftWork = (): Promise<void> => {
  lastTakeUp = lastTakeUp.then(takeUpAll)
  return lastTakeUp
}

const journals = [leftEdits, recordJournal, classJournal, favoritesJournal]

/** A tab that is only hidden, or closes in peace, has long written everything by then. */
const leftBehindMs = 3000

/** Another tab has stored what it has yet to write, perhaps because it is being closed. */
const takeUpOtherTab = ({ key, newValue }: StorageEvent): void => {
  if (!key || !newValue || !journals.some(journal => journal.isLeftKey(key))) return
  setTimeout(() => {
    if (safeLocalStorage()?.getItem(key)) void takeUpLeftWork()
  }, leftBehindMs)
}
