/*
 * Checks the state behind the overlay of the first download: when it shows, why it is needed, when
 * a connection counts as failed, when the page reloads and how operations are counted. The overlay
 * phase and the reason are computed from passed values alone. The other tests share the module's
 * one store, so each starts with beginFirstSync, which resets it, and then feeds statuses through
 * updateFirstSync.
 */
import type { SyncStatus } from "@powersync/common"
import { expect, test, vi } from "vitest"
import {
  beginFirstSync,
  firstSyncOverlayPhase,
  firstSyncReason,
  firstSyncStore,
  showFirstSync,
  updateFirstSync,
} from "./firstSync.ts"
import { type SyncDatabase, setDatabaseFactory } from "./syncDatabase.ts"

type DownloadProgress = NonNullable<SyncStatus["downloadProgress"]>

// Keys are the current time, with the start at 0. An end at 800 still fades only from 1500, the
// least time shown, and is gone 300 later.
test.each([
  ["a short sync shows nothing", 200, { 100: "none", 600: "none", 1600: "none" }],
  [
    "what is shown stays readable",
    800,
    { 499: "none", 500: "shown", 1499: "shown", 1500: "fading", 1799: "fading", 1800: "none" },
  ],
  ["a running sync stays", null, { 499: "none", 60000: "shown" }],
])("overlay: %s", (_, endedAt, phases) => {
  for (const [now, phase] of Object.entries(phases)) {
    expect(firstSyncOverlayPhase({ startedAt: 0, endedAt }, Number(now)), now).toBe(phase)
  }
})

test("the reason follows from what the file held", () => {
  const reason = (meta: Record<string, string>) =>
    firstSyncReason(new Map(Object.entries(meta)), "me", 1)
  expect(reason({})).toBe("newDevice")
  // A matching version without an owner still counts as a new device.
  expect(reason({ schema_version: "1" })).toBe("newDevice")
  expect(reason({ schema_version: "1", user_id: "you" })).toBe("otherUser")
  // The version is compared before the owner, so "upgrade" wins although the user differs too.
  expect(reason({ schema_version: "2", user_id: "you" })).toBe("upgrade")
})

test("a failed connection stays failed until there is one", () => {
  const status = (connected: boolean, connecting: boolean, downloadError?: Error) =>
    updateFirstSync({ connected, connecting, downloadError, downloadProgress: null })
  const failed = () => firstSyncStore.getState().failed
  beginFirstSync("newDevice")
  // No attempt yet, so the update returns early. The initial state has connecting set, and without
  // that return this status would read as a broken attempt.
  status(false, false)
  expect(failed(), "before the first attempt").toBe(false)
  status(false, true)
  expect(failed()).toBe(false)
  status(false, false)
  expect(failed()).toBe(true)
  status(false, true)
  expect(failed()).toBe(true)
  status(true, false, new Error("left over from the attempt before"))
  expect(failed()).toBe(false)
})

test.each(["database", "service worker"])(
  "a failed download reloads the page once the browser has deleted the %s",
  async lost => {
    vi.useFakeTimers()
    setDatabaseFactory(() => ({ registerListener: () => () => {} }) as unknown as SyncDatabase)
    const getFileHandle = vi.fn(async () => {})
    const reload = vi.fn()
    const getRegistration = vi.fn(async (): Promise<object | undefined> => ({}))
    vi.stubGlobal("navigator", {
      storage: { getDirectory: async () => ({ getFileHandle }) },
      serviceWorker: { getRegistration },
    })
    vi.stubGlobal("location", { reload })
    beginFirstSync("newDevice")
    // Has to run while both still exist, since only what was there at this moment can count as
    // lost later.
    const stop = showFirstSync()
    const downloadError = new Error("failed")
    updateFirstSync({ connected: false, connecting: false, downloadError, downloadProgress: null })
    // Five rounds of the one-second check. The async variant lets the awaits inside each round
    // settle.
    await vi.advanceTimersByTimeAsync(5000)
    expect(reload, "while both are there").not.toHaveBeenCalled()
    if (lost === "database") {
      getFileHandle.mockRejectedValue(new DOMException("deleted", "NotFoundError"))
    } else getRegistration.mockResolvedValue(undefined)
    await vi.advanceTimersByTimeAsync(5000)
    expect(reload).toHaveBeenCalledOnce()
    stop()
    vi.unstubAllGlobals()
    vi.useRealTimers()
  },
)

test("a download that breaks off goes on counting where it was", () => {
  const shownAfter = (downloadedOperations: number, totalOperations = 100) => {
    const downloadProgress = { downloadedOperations, totalOperations } as DownloadProgress
    updateFirstSync({
      connected: true,
      connecting: false,
      downloadError: undefined,
      downloadProgress,
    })
    const { done, total } = firstSyncStore.getState()
    return [done, total]
  }
  beginFirstSync("newDevice", 0, { kept: 10 })
  expect(shownAfter(0), "an earlier page").toEqual([10, 100])
  expect(shownAfter(30)).toEqual([40, 100])
  // 10 + 2 is less than the 40 already done, so a new connection is assumed and 40 becomes the
  // base.
  expect(shownAfter(2), "the next connection").toEqual([42, 100])
  expect(shownAfter(60)).toEqual([100, 100])
  // A smaller total means another download, which drops the base to 0.
  expect(shownAfter(1, 5), "the next download").toEqual([1, 5])
})
