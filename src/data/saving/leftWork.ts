/** What pages could not write before they were closed is taken up by the next one, or by another tab. */
import { outlineStore } from "#model/store/outlineStore.ts"
import { pause } from "#shared/lib/pause.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { classJournal, saveLeftClasses } from "../objects/classes.ts"
import { resumeCreation } from "../objects/createObject.ts"
import { favoritesJournal, saveLeftFavorites } from "../objects/favorites.ts"
import { saveLeftRecords } from "../objects/recordChanges.ts"
import { safeLocalStorage } from "../prefs/localValues.ts"
import { treesFromRows } from "../rows/treesFromRows.ts"
import { dataStore } from "../store/dataStore.ts"
import { localEditMarks, replaceTreesQuietly } from "./saveScheduler.ts"
import { leftEdits, restoreUnsavedEdits } from "./unsavedEdits.ts"
import { recordJournal } from "./unwrittenRecords.ts"

/** A note made anew may have to ask other devices first. */
const takeUpLimitMs = 500

/**
 * For the open sequence, once the first data is loaded and edits are being saved. What was typed last
 * should be there from the first moment on, so the first note waits for this, but not for long.
 */
export const watchLeftWork = async (): Promise<void> => {
  globalThis.addEventListener?.("storage", takeUpOtherTab)
  const limit = pause(takeUpLimitMs)
  const takenUp = takeUpLeftWork().catch(error =>
    reporter.reportError(error, { op: "takeUpLeftWork" }),
  )
  await Promise.race([takenUp, limit])
}

/** What is new comes before what was changed in it in the same moment. */
const takeUpLeftWork = async (): Promise<void> => {
  for (const takeUp of [saveLeftClasses, showRestoredEdits, saveLeftRecords, saveLeftFavorites]) {
    // Nothing would be written, and the next page has to find it.
    if (outlineStore.getState().saveState === "memory") return
    await takeUp()
  }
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

/** After a failure, perhaps of a full disk. */
const retryMs = 30_000
let hasFailed = false

/** They may belong to outlines that are loaded already. */
const showRestoredEdits = async (): Promise<void> => {
  if (outlineStore.getState().saveState === "memory") return
  try {
    for (const objectId of await restoreUnsavedEdits(resumeCreation)) {
      const { rows } = await dataStore.readBlocks({ objectId })
      const { trees } = outlineStore.getState()
      const restored = [...treesFromRows(rows)].filter(([key]) => trees.has(key))
      if (!localEditMarks(objectId).blocks.size) replaceTreesQuietly(new Map(restored))
    }
  } catch (error) {
    if (!hasFailed) reporter.reportError(error, { op: "restoreUnsavedEdits" })
    hasFailed = true
    setTimeout(showRestoredEdits, retryMs)
  }
}
