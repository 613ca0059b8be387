/*
 * Checks how the state of sync and saving becomes what the user sees, from the sync client's raw
 * status to the final texts. Statuses go through applySyncStatus into the shared store, while the
 * deriving functions of the view get plain values and explicit times. The store's module also
 * remembers earlier statuses and is never reset, so the tests that apply statuses depend on the
 * order in which they run. The last test opens a real database in a temporary folder and lets the
 * store count its rows.
 */
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { beforeAll, expect, test, vi } from "vitest"
import { initLanguage } from "#model/i18n/translate.ts"
import type { SaveState } from "#model/store/outlineState.ts"
import { openLocalDatabase } from "../../../harness/nodeDatabase.ts"
import { metaStatements, schemaStatements } from "../schema/schemaStatements.ts"
import { setDatabaseFactory, syncDatabase } from "./syncDatabase.ts"
import {
  applySyncStatus,
  type SyncStatusState,
  startSyncStatus,
  syncStatusStore,
} from "./syncStatusStore.ts"
import {
  deriveSyncSummary,
  displayTone,
  type HeldDisplay,
  holdBusyDisplay,
  type SyncDisplay,
  type SyncSummaryInput,
  stateView,
  summaryView,
  syncStatusKind,
  syncViewFromDisplay,
} from "./syncStatusView.ts"

// The tests below match English texts and an English number format.
beforeAll(() => initLanguage({ preferred: ["en"], save: () => {} }))

/**
 * Taken while the module loads, before a test has changed the store, so everything not named here
 * has its initial value.
 */
const calm = { ...syncStatusStore.getState(), connected: true, connecting: false, hasSynced: true }

interface Situation extends Partial<SyncStatusState> {
  save?: SaveState
  active?: number
  failed?: number
  expired?: boolean
  stuck?: boolean
}

/** From the calmest to the most urgent. Each situation is added to the ones before it. */
const situations: [Situation, string, string][] = [
  [{}, "synced 0 0", "synced"],
  [{ downloading: true, hasSynced: false }, "syncing 0 0", "syncing"],
  [{ big: { done: 2599, total: 10_000 } }, "resyncing 0 25", "resyncing"],
  [{ uploading: true }, "uploading 0 0", "uploading"],
  [{ pendingChanges: 2, active: 1 }, "uploading 3 0", "uploading"],
  [{ failed: 1 }, "uploadError 4 0", "uploadFailed"],
  [{ stuck: true }, "uploadStuck 4 0", "syncAbnormal"],
  [{ connected: false }, "offline 4 0", "offline"],
  [{ expired: true }, "sessionExpired 4 0", "sessionExpired"],
  [{ save: "error" }, "notSaved 0 0", "saveFailed"],
  [{ save: "memory" }, "notSaved 0 0", "cannotSave"],
]

// Changes add up, so each row must outrank all rows above it. The count is what waits plus active
// and failed uploads: 2 + 1 = 3, then 4 with the failed one. The percentage is rounded down: 2599
// of 10,000 gives 25.
test("the more urgent state wins", () => {
  let all: Situation = {}
  for (const [more, display, view] of situations) {
    all = { ...all, ...more }
    const { save = "saved", active = 0, failed = 0, expired = false, stuck = false } = all
    const shown = syncStatusKind({ ...calm, ...all }, save, { active, failed }, expired, stuck)
    expect(`${shown.kind} ${shown.count} ${shown.percent}`).toBe(display)
    expect(syncViewFromDisplay(shown, save).state).toBe(view)
  }
})

const disconnected = {
  connected: false,
  connecting: false,
  downloading: false,
  uploading: false,
  downloadError: undefined,
  uploadError: undefined,
  hasSynced: undefined,
  lastSyncedAt: undefined,
  downloadProgress: null,
}

// Has to run before any other test applies a connected status, because the store's module never
// forgets that it was connected once. That is why the first and the last step differ, though their
// input is the same.
test("the first connection of the page is no offline state, a lost one is", () => {
  const connecting = (change: object) => {
    applySyncStatus({ ...disconnected, ...change })
    return syncStatusStore.getState().connecting
  }
  expect([
    connecting({}),
    connecting({ downloadError: new Error("refused") }),
    connecting({ connecting: true, downloadError: new Error("refused") }),
    connecting({ connected: true }),
    connecting({}),
  ]).toEqual([true, false, false, false, false])
})

// An error counts only after an upload has ended while connected. In step 3 the retry is still
// running, so the old error stays hidden; step 4 ends it and the error shows. It stays shown
// during the next retry, until the message is that of a closed tab.
test("neither a lost connection nor a closed tab is a failed upload", () => {
  const error = new Error("Failed to fetch")
  const tabClosed = new Error("Tab closed while handling uploadCrud")
  const databaseClosed = new Error("Remote peer closed with request in flight")
  const steps = [
    { uploadError: error },
    { uploadError: error, connected: true },
    { uploadError: error, connected: true, uploading: true },
    { uploadError: error, connected: true },
    { uploadError: error, connected: true, uploading: true },
    { uploadError: tabClosed, connected: true },
    { uploadError: databaseClosed, connected: true },
    { connected: true },
  ]
  const isFailed = steps.map(step => {
    applySyncStatus({ ...disconnected, ...step })
    return syncStatusStore.getState().uploadError
  })
  expect(isFailed).toEqual([false, false, false, true, true, false, false, false])
})

// Being offline alone doesn't end the connection, since a server on the same machine needs no
// network. Only together with an upload error does it count as cut.
test("a failed upload tells that the line is gone before the client knows", () => {
  vi.stubGlobal("navigator", { onLine: false })
  const isConnected = [undefined, new Error("failed")].map(uploadError => {
    applySyncStatus({ ...disconnected, connected: true, uploadError })
    return syncStatusStore.getState().connected
  })
  // Restored before the check, so that a failure here can't leave later tests offline.
  vi.unstubAllGlobals()
  expect(isConnected).toEqual([true, false])
})

// Leaving the calm state takes two seconds: the upload at 1000 is forgotten at 2900, and the one
// from 3000 shows at 5000. Once shown, a busy state stays until 6000, counted from 5000 and not
// from the change to syncing at 5200. Going offline at 7001 doesn't restart the wait that began at
// 7000, so it shows at 9000.
test("a busy state is held for a second before all is well", () => {
  const display = (kind: SyncDisplay["kind"], count = 0): SyncDisplay => ({
    kind,
    count,
    percent: 0,
  })
  let held: HeldDisplay = { display: display("synced"), busySince: null }
  const shown = (next: SyncDisplay, now: number) => {
    held = holdBusyDisplay(held, next, now)
    return held.display.kind
  }
  expect(shown(display("uploading", 1), 1000)).toBe("synced")
  expect(shown(display("synced"), 2900)).toBe("synced")
  expect(shown(display("uploading", 1), 3000)).toBe("synced")
  expect(shown(display("uploading", 2), 4999)).toBe("synced")
  expect(shown(display("uploading", 2), 5000)).toBe("uploading")
  expect(shown(display("syncing"), 5200)).toBe("syncing")
  expect(shown(display("synced"), 5999)).toBe("syncing")
  expect(shown(display("synced"), 6000)).toBe("synced")
  expect(shown(display("uploading"), 7000)).toBe("synced")
  expect(shown(display("offline"), 7001)).toBe("synced")
  expect(shown(display("offline"), 9000)).toBe("offline")
  expect(shown(display("uploading"), 9001)).toBe("uploading")
})

test("being offline is worth a label only with something to upload", () => {
  const offline = (count: number) => displayTone({ kind: "offline", count, percent: 0 })
  expect([offline(0), offline(3)]).toEqual([
    { tone: "idle", label: false },
    { tone: "warn", label: true },
  ])
  // The count selects singular or plural, and without one the text stays general.
  expect(stateView("offline", 1).detail).toMatch(/^1 change is/)
  expect(stateView("offline", 1234).detail).toMatch(/^1,234 changes are/)
  expect(stateView("offline").detail).toMatch(/^Changes are kept/)
})

const quiet: SyncSummaryInput = {
  connected: true,
  downloading: false,
  uploading: false,
  uploadError: false,
  pendingChanges: 0,
  pendingAssets: 0,
  rejected: 0,
  lastSyncedAt: null,
  saveState: "saved",
  offlineLong: false,
  stuck: false,
  expired: false,
  resyncPercent: null,
}

// Each expected text holds the kind, the state and the percentage. An upload error matters only
// while something waits, a lost connection is offline only once it has lasted, and the percentage
// needs a running download. Kind and state can differ: an expired session keeps the kind offline
// but has its own state.
test.each<[Partial<SyncSummaryInput>, string]>([
  [{}, "synced synced 0"],
  [{ uploadError: true }, "synced synced 0"],
  [{ connected: false }, "syncing syncing 0"],
  [{ resyncPercent: 40 }, "synced synced 0"],
  [{ downloading: true, resyncPercent: 40 }, "syncing resyncing 40"],
  [{ pendingAssets: 1 }, "pending uploading 0"],
  [{ pendingChanges: 1, uploadError: true }, "uploadError uploadFailed 0"],
  [{ stuck: true }, "uploadError syncAbnormal 0"],
  [{ offlineLong: true, pendingChanges: 1 }, "offline offline 0"],
  [{ offlineLong: true, expired: true }, "offline sessionExpired 0"],
  [{ saveState: "unsaved", expired: true }, "saving saving 0"],
  [{ saveState: "error", offlineLong: true }, "saveError saveFailed 0"],
  [{ saveState: "memory" }, "notSaving cannotSave 0"],
])("the shells are told of %j as %s", (change, expected) => {
  const { kind, state, percent } = deriveSyncSummary({ ...quiet, ...change })
  expect(`${kind} ${state} ${percent}`).toBe(expected)
})

// Refused changes get their own text and leave the state at synced.
test("the summary's view names what was refused", () => {
  const view = summaryView(deriveSyncSummary({ ...quiet, rejected: 2 }))
  expect(view).toMatchObject({ state: "synced", lastSynced: null })
  expect(view.rejected).toMatch(/^2 changes were/)
})

// The factory must be set before the first use of syncDatabase, which opens the database and
// throws without one.
test("the store counts what waits and what was refused", async () => {
  const folder = mkdtempSync(join(tmpdir(), "morvi-status-"))
  setDatabaseFactory(
    ({ schema }) => openLocalDatabase({ schema, folder, name: "status.sqlite" }).database,
  )
  for (const sql of [...metaStatements, ...schemaStatements]) await syncDatabase.execute(sql)
  // Only the first row is unresolved, so one refused change is expected.
  await syncDatabase.execute(
    "INSERT INTO rejected_changes (id, resolved_at) VALUES ('a', NULL), ('b', '2026-01-01')",
  )
  // The tables must exist by now: a failed count is swallowed and leaves the old number.
  startSyncStatus()
  // The counts are started without being awaited, so the store is polled until they arrive.
  await vi.waitFor(() =>
    expect(syncStatusStore.getState()).toMatchObject({ pendingChanges: 2, rejected: 1 }),
  )
  // The module still holds this closed database afterwards, so no later test here could use it.
  await syncDatabase.close()
  rmSync(folder, { recursive: true })
})
