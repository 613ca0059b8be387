/*
 * Drives the reporter with a fake client that logs its calls as text. The tests first fill the
 * backlogs, then let an error trigger the load, and compare what the client received and in which
 * order.
 */
import { expect, test } from "vitest"
import { createReporter, logText, type Reporter, reportText } from "./reporter.ts"

const recordingClient = () => {
  const calls: string[] = []
  const record =
    (name: string) =>
    (...args: unknown[]) => {
      // Errors and breadcrumbs are logged by their message, spans by their name, and plain ids or
      // warnings as they are.
      const first = args[0] as { message?: string; name?: string; ok?: boolean }
      const what = first?.message ?? first?.name ?? String(first)
      calls.push(`${name} ${what}${first?.ok === false ? " failed" : ""}`)
    }
  const client = {
    captureException: record("error"),
    captureWarning: record("warning"),
    setUser: record("user"),
    setSpace: record("space"),
    breadcrumb: record("crumb"),
    recordSpan: record("span"),
    startSpan: (_name: string, _op: string, _attributes: unknown, work: () => unknown) => work(),
    startTimer: () => ({ end: () => {} }),
  } as unknown as Reporter
  return { calls, client }
}

/**
 * A timer fires only after the pending promise callbacks, so the load, the handover and the reset
 * of the loading flag are done by then.
 */
const settled = () => new Promise(resolve => setTimeout(resolve, 0))

test("what came before the client is handed over in order, the oldest dropped", async () => {
  const { calls, client } = recordingClient()
  const reporter = createReporter({ page: null })
  let loads = 0
  reporter.reportWarning("careful")
  reporter.breadcrumb("diag", "sync")
  reporter.setUser("u1")
  reporter.setSpace("s1")
  // An empty id is ignored, so "s1" is still the space that is handed over.
  reporter.setSpace("")
  await reporter.timed("open note", "ui.load", async () => 1)
  const failing = reporter.timed("upload", "sync.upload", () => Promise.reject(new Error("off")))
  await expect(failing).rejects.toThrow("off")
  const timer = reporter.startTimer("first sync", "sync.first")
  timer.end()
  // Ending twice must record one span only.
  timer.end()
  reporter.setLoader(async () => {
    loads++
    return client
  })
  await settled()
  // Warnings, breadcrumbs and spans don't ask for the client; only an error or a call of load()
  // does.
  expect(loads).toBe(0)

  // The loader starts in a promise callback, so all 31 errors are queued first. The backlog holds
  // 30, so e0 is dropped and e1 leads.
  for (let i = 0; i <= 30; i++) reporter.reportError(new Error(`e${i}`))
  await settled()
  expect(loads).toBe(1)
  expect(calls.slice(0, 8)).toEqual([
    "user u1",
    "space s1",
    "crumb sync",
    "span open note",
    "span upload failed",
    "span first sync",
    "error e1",
    "error e2",
  ])
  expect(calls.at(-1)).toBe("warning careful")
  reporter.reportError(new Error("late"))
  expect(calls.at(-1)).toBe("error late")
})

test("uncaught errors load the client, and a failed load is tried again", async () => {
  const { calls, client } = recordingClient()
  const page = new EventTarget()
  const reporter = createReporter({ page })
  let loads = 0
  reporter.setLoader(async () => {
    if (++loads === 1) throw new Error("offline")
    return client
  })
  reporter.watchEarly()
  reporter.watchEarly()
  // This event has no error object, so its message is wrapped in a new one. The load fails, and
  // "boom" stays queued until the next error tries again.
  page.dispatchEvent(Object.assign(new Event("error"), { message: "boom" }))
  await settled()
  page.dispatchEvent(Object.assign(new Event("unhandledrejection"), { reason: new Error("why") }))
  await settled()
  expect(calls).toEqual(["error boom", "error why"])
  // The handover has removed the early listeners, so nothing is reported twice.
  page.dispatchEvent(Object.assign(new Event("error"), { message: "the client sees this itself" }))
  expect(calls).toHaveLength(2)
})

test("texts for reports leave out queries and data", () => {
  expect(reportText(new Error("GET /api/read?q=secret failed"))).toBe("GET /api/read")
  expect(reportText(404)).toBe("404")
  expect(reportText(undefined)).toBeUndefined()
  expect(logText('Uploaded {"title":"secret"}')).toBe("Uploaded ")
})
