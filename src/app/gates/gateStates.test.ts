/*
 * Checks two functions that turn a state into what a gate shows, without rendering anything. The
 * first test runs a table of cases through `firstSyncProgress`, and the second looks only at the
 * `manual` text of `outdatedClientScreen`.
 */
import { expect, test } from "vitest"
import { type FirstSyncState, firstSyncProgress, firstSyncStore } from "#data/sync/firstSync.ts"
import { outdatedClientScreen } from "./ClientOutdatedDialog.tsx"

const now = 1_000_000
/**
 * Starts and begins to connect at `now`, so the offset in a row is also the time spent connecting.
 */
const newDevice: FirstSyncState = {
  ...firstSyncStore.getState(),
  reason: "newDevice",
  startedAt: now,
  connectSince: now,
}

// Each row holds a name, the changes to `newDevice`, the milliseconds since `now`, whether the
// browser is online, and the expected progress.
test.for([
  ["nothing has come", {}, 0, true, { kind: "preparing" }],
  ["there is no network", {}, 0, false, { kind: "offline" }],
  ["the connection failed", { failed: true }, 0, true, { kind: "offline" }],
  ["it takes too long to connect", {}, 20_001, true, { kind: "offline" }],
  ["it is slow but connected", { connected: true }, 60_000, false, { kind: "preparing" }],
  [
    "half has come",
    { connected: true, done: 333, total: 666 },
    0,
    true,
    { kind: "downloading", done: 333, total: 666, percent: 50 },
  ],
  [
    "all has come",
    { connected: true, done: 12, total: 10 },
    0,
    true,
    { kind: "downloading", done: 10, total: 10, percent: 100 },
  ],
  [
    "a database that was there already is being brought up to date",
    { reason: "busy", failed: true, done: 9, total: 9 },
    60_000,
    false,
    { kind: "applying" },
  ],
] as const)("first sync, when %s", ([, state, later, online, expected]) => {
  expect(firstSyncProgress({ ...newDevice, ...state }, online, now + later)).toEqual(expected)
})

test("phones at a gate are told nothing that they can't do", () => {
  const manual = (...args: Parameters<typeof outdatedClientScreen>) =>
    outdatedClientScreen(...args).manual
  expect(manual("ios", "steps", true)).toBeNull()
  expect(manual("ios", "steps", false)).toBe("clientVersion.outdated.manualMobile")
  expect(manual("mac", "downloading", true)).toBe("clientVersion.outdated.manualDesktop")
  // An upgrade runs by itself, so even a desktop gets no manual note at this stage.
  expect(manual("mac", "upgrading", false)).toBeNull()
})
