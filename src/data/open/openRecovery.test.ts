/*
 * Plays the life of a tab whose database fails to open, hangs or recovers. Each openPage call acts
 * as a fresh page load: modules are reset while sessionStorage stays, so a later call sees what an
 * earlier one noted about its reload. Time is faked, and the table at the end checks
 * openFailureKind by itself.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { MemoryStorage } from "../../../harness/pageGlobals.ts"
import { openFailureKind } from "./openRecovery.ts"
// Each test loads this module anew. The slow first load is done here, so that no test runs out of
// time.
import "./openWorkspace.ts"

const reload = vi.fn()
let sessionStorage: Storage

beforeEach(() => {
  vi.useFakeTimers()
  reload.mockClear()
  sessionStorage = new MemoryStorage()
  vi.stubGlobal("location", { reload, search: "" })
  vi.stubGlobal("navigator", { storage: { getDirectory: () => {} }, locks: {} })
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** Opens a page with this way of opening the database. Answers the outcome after `afterMs`. */
const openPage = async (open: () => Promise<unknown>, afterMs = 2000) => {
  vi.resetModules()
  vi.stubGlobal("sessionStorage", sessionStorage)
  const { reporter } = await import("#shared/lib/reporter.ts")
  const reported = vi.spyOn(reporter, "reportError")
  const { dataStore } = await import("../store/dataStore.ts")
  // This must follow resetModules and precede the call of openWorkspace, so that the new page's
  // own dataStore has the replaced method.
  Object.assign(dataStore, { open })
  const { openWorkspace } = await import("./openWorkspace.ts")
  let outcome: unknown = "none"
  // Not awaited, as a page that is about to reload gives no answer; the outcome then stays "none".
  openWorkspace("").then(answer => {
    outcome = answer
  })
  await vi.advanceTimersByTimeAsync(afterMs)
  return { outcome, reported }
}

/**
 * Gives a function, so that the rejection arises only once the page opens its database.
 */
const fail = (name: string) => () => Promise.reject(Object.assign(new Error("no"), { name }))

test("a page whose database fails to open reloads once, and then says why", async () => {
  // The reload comes between 1.4 and 1.6 seconds, and until then nothing is answered or reported.
  const first = await openPage(fail("SecurityError"), 1400)
  expect([first.outcome, reload.mock.calls.length]).toEqual(["none", 0])
  await vi.advanceTimersByTimeAsync(200)
  expect(reload).toHaveBeenCalledOnce()
  expect(first.reported).not.toHaveBeenCalled()

  // Both pages find the note of the earlier reload, so they answer with the failure and count the
  // attempt up. The report still carries the facts of the first page.
  for (const attempt of [2, 3]) {
    const { outcome, reported } = await openPage(fail("SecurityError"))
    const failure = { kind: "storageBlocked", attempt, error: "SecurityError", opfs: true }
    expect(outcome).toMatchObject({ ok: false, failure })
    expect(reported.mock.calls[0]![1]).toMatchObject({
      final: true,
      firstError: "SecurityError",
      first: { lastClosed: "unknown", tabOpens: 1 },
    })
  }
  expect(reload).toHaveBeenCalledOnce()

  // After two more minutes the earlier reload no longer counts, and a failure may reload again.
  await vi.advanceTimersByTimeAsync(120_000)
  await openPage(fail("SecurityError"))
  expect(reload).toHaveBeenCalledTimes(2)
})

test("an open that hangs has a limit, which ends when the file is open", async () => {
  // At 19.9 seconds no retry is noted yet; by 21.9 seconds the page has reloaded.
  await openPage(() => new Promise(() => {}), 19_900)
  expect(sessionStorage.getItem("plenk-os:open-db-retry")).toBeNull()
  await vi.advanceTimersByTimeAsync(2000)
  expect(reload).toHaveBeenCalledOnce()
  const hanging = await openPage(() => new Promise(() => {}), 21_000)
  expect(hanging.outcome).toMatchObject({ failure: { kind: "timeout", timedOut: true } })

  // Imported inside the callback, so that it is the same instance of openStages that this page
  // uses. Once the stages are finished, even ten minutes of waiting bring no timeout.
  const filling = await openPage(async () => {
    const { finishOpenStages } = await import("./openStages.ts")
    finishOpenStages()
    return new Promise(() => {})
  }, 600_000)
  expect(filling.outcome).toBe("none")
  expect(reload).toHaveBeenCalledOnce()
})

test("without a storage that remembers the reload there is none", async () => {
  // Writes are dropped silently. A page that reloaded anyway would take itself for the first one
  // again and could reload without end.
  sessionStorage.setItem = () => {}
  const { outcome } = await openPage(fail("Error"))
  expect(outcome).toMatchObject({ ok: false, failure: { kind: "other", attempt: 1 } })
  expect(reload).not.toHaveBeenCalled()
})

test("a reload that helped is told once", async () => {
  await openPage(fail("InvalidStateError"))
  // Without another resetModules these are the instances that openPage loaded, so the spy sits on
  // the reporter that openRecovery uses.
  const { reporter } = await import("#shared/lib/reporter.ts")
  const { reportOpenRecovered } = await import("./openRecovery.ts")
  const warned = vi.spyOn(reporter, "reportWarning")
  reportOpenRecovered()
  reportOpenRecovered()
  expect(warned).toHaveBeenCalledOnce()
  expect(warned.mock.calls[0]![1]).toMatchObject({ attempt: 2, firstError: "InvalidStateError" })
})

/**
 * Facts that lead to no special kind; each row below changes just those that matter to it.
 */
const plain = {
  name: "Error",
  message: "",
  timedOut: false,
  capabilities: { opfs: true, webLocks: true },
  inIndexedDb: false,
  hidden: false,
  openStageMs: 0,
  otherTabsOpen: "unknown",
} as const
const timedOut = { ...plain, timedOut: true }

// The rows also fix which fact wins: missing OPFS comes before a timeout, unless the database is
// in IndexedDB, and a hidden page comes before another tab that has the database open. Being
// hidden counts only together with a timeout, as the last row shows.
test.each([
  ["unsupported", { ...timedOut, capabilities: { opfs: false, webLocks: true } }],
  ["other", { ...plain, capabilities: { opfs: false, webLocks: true }, inIndexedDb: true }],
  ["unsupported", { ...plain, message: "CreateSyncAccessHandle is missing" }],
  ["storageFull", { ...plain, name: "UnknownError", message: "database or Disk is full" }],
  ["storageFull", { ...plain, name: "UnknownError", message: "Unknown failure" }],
  ["storageBlocked", { ...plain, name: "UnknownError" }],
  ["busy", { ...plain, name: "NoModificationAllowedError" }],
  ["background", { ...timedOut, hidden: true, otherTabsOpen: 1 }],
  ["background", { ...timedOut, openStageMs: 40_001 }],
  ["busy", { ...timedOut, otherTabsOpen: 1 }],
  ["timeout", { ...timedOut, otherTabsOpen: 0 }],
  ["timeout", timedOut],
  ["other", { ...plain, hidden: true }],
] as const)("a failed open is %s", (kind, facts) => {
  expect(openFailureKind(facts)).toBe(kind)
})
