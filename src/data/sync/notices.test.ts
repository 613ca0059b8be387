/*
 * Checks how upload results become notices: gathered for two seconds, merged by kind, and kept
 * across page loads. Each test imports the modules anew on a fake clock and an in-memory
 * localStorage, so the store starts empty while storage lasts as long as the test.
 */
import { beforeEach, expect, test, vi } from "vitest"
import { MemoryStorage } from "../../../harness/pageGlobals.ts"

const day = 24 * 60 * 60 * 1000
const conflict = { id: "b", table: "blocks", status: "conflict" } as const

beforeEach(() => {
  // Late enough that times 31 days back stay positive.
  vi.useFakeTimers({ now: 100 * day })
  vi.stubGlobal("localStorage", new MemoryStorage())
  vi.resetModules()
  // Vitest runs the returned function after each test.
  return () => vi.useRealTimers()
})

/**
 * Imported only when called, so that the modules meet the stubbed storage and the reset registry.
 */
const loadPage = async () => ({
  ...(await import("./notices.ts")),
  ...(await import("./uploadNotices.ts")),
})

test("results of a short while are told together", async () => {
  const page = await loadPage()
  page.queueUploadResults([{ ...conflict, objectId: "n" }])
  vi.advanceTimersByTime(1900)
  // The wait runs from the first call, so this one doesn't prolong it: 1900 + 100 ms is enough.
  // Line "b" comes twice but counts once, and an unchanged row tells nothing.
  page.queueUploadResults([
    { ...conflict, objectId: "n" },
    { ...conflict, id: "c", objectId: "n" },
    { id: "o", table: "objects", status: "applied", renamedTo: "Idea (2)" },
    { id: "x", table: "objects", status: "unchanged" },
  ])
  expect(page.noticeStore.getState().items).toEqual([])
  vi.advanceTimersByTime(100)
  expect(page.noticeStore.getState().items).toMatchObject([
    { code: "notices.conflict", params: { count: 2 }, objectId: "n", read: false },
    { code: "cloud.renamed", params: { v0: "Idea (2)" }, objectId: "o" },
  ])
})

test("clashes in several notes lead to none of them", async () => {
  const { deriveUploadFeedback } = await loadPage()
  const results = ["n", "m"].map(objectId => ({ ...conflict, id: `in ${objectId}`, objectId }))
  const [notice, ...others] = deriveUploadFeedback(results).notices
  expect(notice).toMatchObject({ code: "notices.conflict", params: { count: 2 } })
  expect([notice?.objectId, others]).toEqual([undefined, []])
})

test("what the server can't keep is told of with its note, whatever the reason", async () => {
  const { deriveUploadFeedback } = await loadPage()
  const refused = { table: "blocks", status: "rejected", objectId: "n" } as const
  const { notices } = deriveUploadFeedback([
    { ...refused, id: "long", reason: "too_large" },
    { ...refused, id: "bad", reason: "server_error" },
  ])
  expect(notices).toMatchObject([{ code: "notices.refused", params: { count: 2 }, objectId: "n" }])
})

test("a line that was typed offline in a merged note is told of once, however long its upload takes", async () => {
  const page = await loadPage()
  for (let upload = 0; upload < 50; upload++) {
    page.queueUploadResults([
      { id: "b", table: "blocks", status: "redirected", redirectTo: "n" },
      { id: "b", table: "blocks", status: "redirected", redirectTo: "n" },
    ])
    // Shorter than the two-second wait, so results keep arriving while earlier ones are still
    // waiting or have just been told.
    vi.advanceTimersByTime(1000)
  }
  vi.advanceTimersByTime(2000)
  expect(page.noticeStore.getState().items).toMatchObject([
    { code: "cloud.redirected", objectId: "n" },
  ])
})

test("clashes are counted by line, also over several uploads, until the notice is read", async () => {
  const page = await loadPage()
  const upload = (...ids: string[]) => {
    page.queueUploadResults(ids.map(id => ({ ...conflict, id, objectId: "n" })))
    vi.advanceTimersByTime(2000)
    return page.noticeStore.getState().items.map(({ params }) => params.count)
  }
  upload("a", "b")
  // "b" is in both uploads, so a, b and c make 3.
  expect(upload("b", "c")).toEqual([3])
  page.markNoticesRead()
  // A read notice is closed: "c" opens a new one, listed first, and the old count stays 3.
  expect(upload("c")).toEqual([1, 3])
})

test("notices outlive the page, up to a hundred for up to thirty days", async () => {
  const page = await loadPage()
  const at = Date.now()
  page.addNotices([{ code: "notices.restored", at: at - 31 * day }])
  page.addNotices([{ code: "notices.conflict", at: at - 29 * day }])
  page.addNotices(Array.from({ length: 99 }, () => ({ code: "cloud.redirected" as const, at })))
  // Of 101 added, the one 31 days old is gone, which leaves 1 + 99.
  expect(page.noticeStore.getState().items).toHaveLength(100)

  // Stands for a new page: module state is dropped, while the stubbed localStorage stays. Two days
  // later the notice aged 29 days is 31 days old and falls out.
  vi.resetModules()
  vi.advanceTimersByTime(2 * day)
  const next = await loadPage()
  const { items } = next.noticeStore.getState()
  expect(items).toHaveLength(99)
  expect(items.every(({ code }) => code === "cloud.redirected")).toBe(true)
})
