/**
 * The database also changes without this page: other devices and tabs write, and the server renames
 * and redirects. This watches the tables and brings the store up to date.
 */
import { bumpDataVersion, outlineStore } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { loadClasses } from "../objects/classes.ts"
import { defaultTemplates } from "../objects/templateChoice.ts"
import { loadOfficialTemplates, loadRedirects, runLayoutHooks } from "../open/openWorkspace.ts"
import { isStorageLost } from "../store/lostStorage.ts"
import { hasUnfinishedWrites, otherPageOfWrite } from "../store/recordedWrites.ts"
import { findMissingRefBlocks, refreshRefBlocks } from "../store/refBlocks.ts"
import { refreshRetryMs, syncDatabase, watchTable } from "../sync/syncDatabase.ts"
import { syncStatusStore } from "../sync/syncStatusStore.ts"
import { onCaretFree } from "./busyCaret.ts"
import { areNotesKept, endMerges } from "./mergedNotes.ts"
import { hasCompletedBody, refreshBlocks, releaseHeld } from "./refreshBlocks.ts"
import { refreshObjects, removeMergedNote, watchGoneObjects } from "./refreshObjects.ts"

const settingTables = ["object_redirects", "object_classes", "space_settings"] as const

const watchedTables = ["objects", "blocks", "refs", ...settingTables, "spaces"]
const throttleMs = 300

/** Tables that have changed since they were last read. */
const pendingTables = new Set<string>()
let isRunning = false

/** Tables whose refresh failed or couldn't be completed yet. */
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
      // A lost database doesn't get what is written here, and would show older titles and lines.
      if (await isStorageLost()) return
      const tables = new Set(pendingTables)
      pendingTables.clear()
      await refreshTables(tables)
    }
  } finally {
    isRunning = false
  }
}

/** Refreshing waits for a merge, which loads its own result into the store. */
const mergeEnds = (): Promise<void> =>
  new Promise(resolve => onceState(outlineStore, ({ mergeBusy }) => !mergeBusy, resolve))

/** If one step fails, the others still run, and its table is read again later. */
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
  // After a change of objects as well: the outlines of an object that has come back may have been
  // skipped when their blocks changed.
  if (tables.has("blocks") || tables.has("objects")) {
    await attempt("blocks", async () => {
      if (!(await refreshBlocks())) requestRefresh(["blocks"])
    })
  }
  await attempt("blocks", () => endMerges({ letGo, later: () => requestRefresh(["blocks"]) }))
  if (tables.has("blocks")) await attempt("blocks", refreshRefBlocks)
  if (tables.has("refs")) {
    // Not awaited, since the notes may take long to arrive.
    findMissingRefBlocks().catch(() => {})
    bumpDataVersion()
  }
  const setting = settingTables.find(table => tables.has(table))
  if (setting) await attempt(setting, refreshSettings)
}

const letGo = (id: string, target: string): void => {
  removeMergedNote(id, target)
  // Both notes were skipped while the merge was waiting.
  requestRefresh(["blocks"])
}

const refreshSettings = async (): Promise<void> => {
  await loadClasses()
  await defaultTemplates.load()
  await loadRedirects()
  await runLayoutHooks()
}

let isStarted = false

/**
 * Called once the workspace is open. In a page that works in memory only there is nothing to
 * follow.
 */
export const startRemoteRefresh = (): void => {
  if (isStarted || outlineStore.getState().saveState === "memory") return
  isStarted = true
  watchGoneObjects()
  syncDatabase.onChange(
    { onChange: ({ changedTables }) => requestRefresh(changedTables) },
    { tables: watchedTables, throttleMs },
  )
  // The user may come from the other tab, and at once write on in the same line.
  globalThis.addEventListener?.("storage", ({ key, newValue }) => {
    const page = key && newValue === null ? otherPageOfWrite(key) : null
    if (page && !hasUnfinishedWrites(page)) requestRefresh(["blocks"])
  })
  // When a note's body becomes complete, no table may change any more.
  syncDatabase.registerListener({
    statusChanged: () => {
      if (hasCompletedBody()) requestRefresh(["blocks"])
    },
  })
  // A kept note is only replaced by the merged one when everything is saved.
  outlineStore.subscribe(({ saveState }, previous) => {
    const isSavedNow = saveState === "saved" && previous.saveState !== "saved"
    if (isSavedNow && areNotesKept()) requestRefresh(["blocks"])
  })
  // Answers of the server may be outdated when it gets the last changes.
  syncStatusStore.subscribe(({ pendingChanges }, previous) => {
    if (previous.pendingChanges > 0 && pendingChanges === 0) bumpDataVersion()
  })
  // Much may have arrived since the workspace was read.
  requestRefresh(["objects", "blocks", ...settingTables])
}

/** Shows the changes that had to wait for the caret, as soon as it is out of the way. */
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
