/*
 * Checks when a device is told that its local database was cleared. A first call of
 * checkLocalDbMarker leaves the mark of one user, and a second call with other facts decides
 * whether a toast is due. Toasts land in an array that the tests share, so it is emptied before
 * each test.
 */
import { beforeEach, expect, test, vi } from "vitest"
import { setToaster, type Toast } from "#shared/lib/toasts.ts"
import { MemoryStorage } from "../../../harness/pageGlobals.ts"
import { beginFirstSync, endFirstSync } from "../sync/firstSync.ts"
import { checkLocalDbMarker, userMarkerHash } from "./localDbMarker.ts"

const shown: Toast[] = []
setToaster({ show: toast => shown.push(toast), dismiss: () => {} })

beforeEach(() => {
  shown.length = 0
  vi.stubGlobal("localStorage", new MemoryStorage())
  vi.stubGlobal("location", { protocol: "https:" })
  vi.stubGlobal("document", {
    cookie: "",
    documentElement: { getAttribute: () => null },
  })
  return () => vi.unstubAllGlobals()
})

const known = new Map([["schema_version", "1"]])

// In the last row the mark belongs to "me", so its hash doesn't match "you" and an empty database
// counts as new.
test.each([
  ["a device that was emptied", "me", new Map(), true],
  ["a device that still has its database", "me", known, false],
  ["a new user on an empty device", "you", new Map(), false],
])("%s", (_, userId, meta, told) => {
  checkLocalDbMarker(known, "me")
  beginFirstSync("newDevice")
  checkLocalDbMarker(meta, userId)
  // The toast is held back until endedAt is set, which endFirstSync does.
  expect(shown).toEqual([])
  endFirstSync()
  expect(shown.map(({ id }) => id)).toEqual(told ? ["local-db-cleared"] : [])
})

test("the cookie alone is enough", () => {
  Object.assign(document, { cookie: `other=1; plenk-os-local-db=${userMarkerHash("me")}` })
  checkLocalDbMarker(new Map(), "me")
  expect(shown).toHaveLength(1)
  // The stubbed cookie is a plain property, so it keeps the attributes that a browser would strip.
  expect(document.cookie).toContain(`plenk-os-local-db=${userMarkerHash("me")}; Path=/app/`)
})
