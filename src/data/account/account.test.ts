/*
 * Runs the account, session and database-switch modules against a stubbed `fetch` and a fresh
 * local storage. The modules are imported once, so their state outlives a test, and the current
 * account is reset after each one. Where a function takes `now`, the tests pass it in, so that
 * days go by without waiting. The cases on switching begin with the bare decision, go on to the
 * held open that rests on it, and end with the probe of a database.
 */
import { Window } from "happy-dom"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import {
  accountLabel,
  cachedAccount,
  currentAccount,
  fetchAccount,
  hasKeptCopy,
  markKeptCopy,
  setCurrentAccount,
} from "./account.ts"
import {
  accountSwitchStore,
  canDatabaseServeAccount,
  holdAccountSwitch,
  readDbOwner,
  releaseAccountSwitch,
  rememberDbOwner,
  switchDecision,
} from "./accountSwitch.ts"
import { isSessionExpired, markSessionExpired, resumeSession } from "./session.ts"

const day = 86_400_000
const ann = { id: "ann", displayName: " Ann ", email: null, phone: "123" }
const me = { access: "ok", user: ann, singleUser: true }

beforeEach(() => {
  vi.stubGlobal("localStorage", new Window({ url: "http://localhost" }).localStorage)
})
afterEach(() => {
  vi.unstubAllGlobals()
  setCurrentAccount(null)
})

const serverAnswers = (status: number, body: unknown) =>
  vi.stubGlobal("fetch", async () => Response.json(body, { status }))

test("the account outlives a lost connection for 30 days, and not a 401", async () => {
  markKeptCopy()
  serverAnswers(200, me)
  await fetchAccount()
  expect(hasKeptCopy()).toBe(false)
  const now = Date.now()
  setCurrentAccount(null)
  // The account was confirmed at about `now`. Seen from 31 days later it is too old; seen from 2
  // days earlier it lies more than the tolerated day ahead.
  expect([cachedAccount(now + 31 * day), cachedAccount(now - 2 * day)]).toEqual([null, null])
  expect(currentAccount()).toBeNull()
  expect(cachedAccount(now + 29 * day)).toEqual(me)
  expect(currentAccount()).toEqual(me)

  serverAnswers(401, {})
  expect(await fetchAccount()).toBeNull()
  expect([currentAccount(), cachedAccount(now)]).toEqual([null, null])
})

test("who has waited for the page on a slow line doesn't wait as long for the account", async () => {
  serverAnswers(200, me)
  await fetchAccount()
  // Never answers and rejects only on abort, so the time limit alone ends the request.
  const silent = (_url: unknown, { signal }: RequestInit) =>
    new Promise((_, reject) => signal!.addEventListener("abort", () => reject(signal!.reason)))
  vi.stubGlobal("fetch", silent)
  // The page took 4015 - 10 = 4005 ms to answer, which counts as a slow line. With the account
  // cached above, the limit is then 500 ms instead of 4000.
  const page = { requestStart: 10, responseStart: 4015 } as PerformanceNavigationTiming
  vi.spyOn(performance, "getEntriesByType").mockReturnValue([page])
  const start = Date.now()
  await expect(fetchAccount()).rejects.toThrow()
  expect(Date.now() - start).toBeLessThan(3000)
  vi.restoreAllMocks()
})

test("an old cache without a date counts from now on", () => {
  localStorage.setItem("plenk-os:last-me", JSON.stringify(me))
  expect(cachedAccount(1000)).toEqual(me)
  // The first call stored 1000 as the date of confirmation, so this one finds it 31 days old.
  expect(cachedAccount(1000 + 31 * day)).toBeNull()
})

test.each([
  [500, {}],
  [200, "<a network's own sign-in page>"],
  [200, { access: "ok", user: {} }],
])("an answer %i %j is no account and ends no session", async (status, body) => {
  setCurrentAccount(me)
  serverAnswers(status, body)
  await expect(fetchAccount()).rejects.toThrow("auth/me")
  // `toBe` asks for the same object: a failed fetch must not even replace the account with an
  // equal one.
  expect(currentAccount()).toBe(me)
})

test("accounts are named by what is known of them", () => {
  expect(accountLabel({ ...ann, displayName: " " })).toBe("123")
  expect(accountLabel(ann)).toBe("Ann（123）")
  expect(accountLabel({})).toBeNull()
})

test("an expired session goes on only for the same account", async () => {
  setCurrentAccount(me)
  expect([markSessionExpired("upload"), markSessionExpired("assets")]).toEqual([true, false])
  serverAnswers(200, { access: "ok", user: { id: "bob" } })
  // Bob's answer is refused, but the attempt still starts the pause at 0. The call at 29,999
  // therefore returns before asking the server, and the one at 30,000 asks again.
  expect(await resumeSession(0)).toBe(false)
  serverAnswers(200, me)
  expect(await resumeSession(29_999)).toBe(false)
  expect(await resumeSession(30_000)).toBe(true)
  expect(isSessionExpired()).toBe(false)
})

// Changes that can't be counted hold the switch only if an owner is known; with neither owner nor
// count, the database is cleared.
test.each([
  ["ann", 3, "keep"],
  ["bob", 3, "hold"],
  ["bob", 0, "clear"],
  ["bob", null, "hold"],
  [null, null, "clear"],
  [null, 1, "hold"],
] as const)("a database of %s with %s changes, opened by ann: %s", (owner, pending, decision) => {
  expect(switchDecision({ owner, userId: "ann", pending })).toBe(decision)
})

test("unsent changes of an owner known only to the database hold the open", async () => {
  const opened = vi.fn()
  const uncountable = () => Promise.reject(new Error("no such table"))
  const opening = holdAccountSwitch("bob", "ann", uncountable).then(opened)
  // `owner` is null because local storage has no record of bob; the id passed in is enough to
  // hold.
  await vi.waitFor(() =>
    expect(accountSwitchStore.getState().held).toMatchObject({ owner: null, pending: null }),
  )
  expect(opened).not.toHaveBeenCalled()
  await releaseAccountSwitch(() => {})
  await opening
  expect(accountSwitchStore.getState().held).toBeNull()
})

test("unsent changes hold the switch, and discarding them forgets the owner", async () => {
  setCurrentAccount(me)
  rememberDbOwner("bob")
  // Ann is signed in, and an owner is stored only if the id is that of the current account.
  expect(readDbOwner()).toBeNull()
  rememberDbOwner("ann")
  serverAnswers(200, { state: "known" })
  const opening = holdAccountSwitch("ann", "bob", async () => 1)
  // Releasing before `held` is set would do nothing, and `opening` would then wait for good.
  await vi.waitFor(() =>
    expect(accountSwitchStore.getState().held).toMatchObject({ owner: ann, pending: 1 }),
  )
  await releaseAccountSwitch(() => {})
  await opening
  expect(readDbOwner()).toBeNull()
})

// A named owner decides alone, even with 5 queued rows. Without one, the database must be new and
// its queue empty; a meta table without a spaces table doesn't count as new.
test.each([
  // The device's owner, its tables, its queued rows, whether it has a space, and whether Ann may
  // use it
  ["ann", "all", 5, true, true],
  ["bob", "all", 0, true, false],
  [null, "none", 0, false, true],
  [null, "meta", 0, false, false],
  [null, "all", 0, false, true],
  [null, "all", 0, true, false],
  [null, "all", 1, false, false],
])("a database of %s with %s tables, %i queued, space %s: %s", async (...row) => {
  const [owner, tables, queued, hasSpace, expected] = row
  const probe = {
    init: async () => {},
    hasMetaTable: async () => tables !== "none",
    owner: async () => owner,
    queued: async () => queued,
    hasSpacesTable: async () => tables === "all",
    hasSpace: async () => hasSpace,
  }
  expect(await canDatabaseServeAccount(probe, "ann")).toBe(expected)
})
