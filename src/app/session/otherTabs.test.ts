/*
 * Checks, under a fake clock and with a stubbed document and server, that the repeated look of
 * `resumeExpiredSessions` alone revives an expired session, since the test fires no visibility or
 * network event.
 */
import { afterEach, expect, test, vi } from "vitest"
import { setCurrentAccount } from "#data/account/account.ts"
import { isSessionExpired, markSessionExpired } from "#data/account/session.ts"
import { reconnectSync } from "#data/open/openSyncDatabase.ts"
import { resumeExpiredSessions } from "./otherTabs.ts"

vi.mock("#data/open/openSyncDatabase.ts", () => ({ reconnectSync: vi.fn() }))

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test("a page that nobody touches goes on when the server knows the account again", async () => {
  vi.useFakeTimers()
  const document = Object.assign(new EventTarget(), { visibilityState: "visible" })
  vi.stubGlobal("document", document)
  const ann = { id: "ann", displayName: "Ann", email: null, phone: null }
  const me = { access: "ok", user: ann }
  setCurrentAccount(me)
  let status = 401
  vi.stubGlobal("fetch", async () => Response.json(me, { status }))
  resumeExpiredSessions()
  markSessionExpired("credentials")
  await vi.advanceTimersByTimeAsync(65_000)
  expect(isSessionExpired()).toBe(true)
  status = 200
  // Looks fall at 31, 62 and 93 seconds: the first two meet status 401, and this step to 100
  // seconds takes in the third.
  await vi.advanceTimersByTimeAsync(35_000)
  expect(isSessionExpired()).toBe(false)
  expect(reconnectSync).toHaveBeenCalledOnce()
})
