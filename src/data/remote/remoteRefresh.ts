/**
 * Rows change without the page's doing: other devices and other tabs write, and the server renames
 * and redirects. This follows the tables and brings the store up to date.
 */
import { bumpDataVersion, outlineStore } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { loadClasses } from "../objects/classes.ts"
import { defaultTemplates } from "../objects/templateChoice.ts"
import { loadOfficialTemplates, loadRedirects, runLayoutHooks } from "../open/openWorkspace.ts"
import { findMissingRefBlocks, refreshRefBlocks } from "../store/refBlocks.ts"
import { refreshRetryMs, syncDatabase, watchTable } from "../sync/syncDatabase.ts"
import { syncStatusStore } from "../sync/syncStatusStore.ts"
import { onCaretFree } from "./busyCaret.ts"
import { areNotesKept, endMerges } from "./mergedNotes.ts"
import { hasCompletedBody, refreshBlocks, releaseHeld } from "./refreshBlocks.ts"
import { letGoMerged, refreshObjects, watchGoneObjects } from "./refreshObjects.ts"

const settingTables = ["object_redirects", "object_classes", "space_settings"] as const

const watchedTables = ["objects", "blocks", "refs", ...settingTables, "spaces"]
const throttleMs = 300

/** Changed, and not yet looked at. */
const pendingTables = new Set<string>()
let isRunning = false

/** What failed, or couldn't follow yet. */
const laterTables = new Set<string>()

const requestRefresh = (tables: Iterable<string>): void => {
  for (const table of tables) pendingTables.add(table)
  if (!isRunning) void refreshPending()
}

const requestLater = (table: string): void => {
  if (!laterTables.size) {
    setTimeout(() => {
      requestRefresh(laterTables)
      laterTables.clear()
    }, refreshRetryMs)
  }
  laterTables.add(table)
}

const refreshPending = async (): Promise<void> => {
  isRunning = true
  try {
    while (pendingTables.size) {
      await mergeEnds()
      const tables = new Set(pendingTables)
      pendingTables.clear()
      await refreshTables(tables)
    }
  } finally {
    isRunning = false
  }
}

/** A merge puts into the store what it has written. */
const mergeEnds = (): Promise<void> =>
  new Promise(resolve => onceState(outlineStore, ({ mergeBusy }) => !mergeBusy, resolve))

/** A step that fails keeps none of the others from being taken, and its table is looked at again. */
const attempt = async (table: string, step: () => Promise<void>): Promise<void> => {
  try {
    await step()
  } catch (error) {
    console.warn("[remote] refresh failed", error)
    requestLater(table)
  }
}

export const refreshTables = async (tables: ReadonlySet<string>): Promise<void> => {
  if (tables.has("objects")) {
    await attempt("objects", async () => {
      if (!(await refreshObjects())) requestLater("objects")
    })
  }
  // The outlines of an object that has come back may have been left out when their blocks changed.
  if (tables.has("blocks") || tables.has("objects")) {
    await attempt("blocks", async () => {
      if (!(await refreshBlocks())) requestRefresh(["blocks"])
    })
  }
  await attempt("blocks", () => endMerges({ letGo, later: () => requestRefresh(["blocks"]) }))
  if (tables.has("blocks")) await attempt("blocks", refreshRefBlocks)
  if (tables.has("refs")) {
    // The notes may be long in coming.
    findMissingRefBlocks().catch(() => {})
    bumpDataVersion()
  }
  const setting = settingTables.find(table => tables.has(table))
  if (setting) await attempt(setting, refreshSettings)
}

const letGo = (id: string, target: string): void => {
  letGoMerged(id, target)
  // Neither of the two has followed the database while the merge waited.
  requestRefresh(["blocks"])
}

const refreshSettings = async (): Promise<void> => {
  await loadClasses()
  await defaultTemplates.load()
  await loadRedirects()
  await runLayoutHooks()
}

let isStarted = false

/** To be called once the workspace is open. What is shown in memory only has nothing to follow. */
export const startRemoteRefresh = (): void => {
  if (isStarted || outlineStore.getState().saveState === "memory") return
  isStarted = true
  watchGoneObjects()
  syncDatabase.onChange(
    { onChange: ({ changedTables }) => requestRefresh(changedTables) },
    { tables: watchedTables, throttleMs },
  )
  // A body that has come back changes no table any more by the time that it counts as complete.
  syncDatabase.registerListener({
    statusChanged: () => {
      if (hasCompletedBody()) requestRefresh(["blocks"])
    },
  })
  // A merge waits for a moment in which everything that was written is saved.
  outlineStore.subscribe(({ saveState }, previous) => {
    const isSavedNow = saveState === "saved" && previous.saveState !== "saved"
    if (isSavedNow && areNotesKept()) requestRefresh(["blocks"])
  })
  // What the server was asked before it had the last changes is asked again.
  syncStatusStore.subscribe(({ pendingChanges }, previous) => {
    if (previous.pendingChanges > 0 && pendingChanges === 0) bumpDataVersion()
  })
  // Much can have arrived since the workspace was read.
  requestRefresh(["objects", "blocks", ...settingTables])
}

/** What the caret was in the way of follows as soon as it no longer is. */
export const watchHeldRefresh = (): void =>
  onCaretFree(() => {
    if (releaseHeld() || areNotesKept()) requestRefresh(["blocks"])
  })

let isWatchingTemplates = false

export const watchOfficialTemplates = (): void => {
  if (isWatchingTemplates) return
  isWatchingTemplates = true
  const refresh = () => loadOfficialTemplates().catch(() => {})
  watchTable("official_templates", refresh, 500)
  void refresh()
}
