/*
 * Runs the API client against a real HTTP server on a local port, with the global `fetch` replaced
 * by one that puts the server's origin before the path. A request's path is logged before it is
 * answered, so that some answers can depend on how often their path was asked, and the tests can
 * count retries. The log and the client version store aren't cleared between tests, so the exact
 * counts hold only in the present order of the tests.
 */
import { createServer, type RequestListener, type Server } from "node:http"
import type { AddressInfo } from "node:net"
import { afterAll, beforeAll, expect, test, vi } from "vitest"
import { AppError } from "#model/errors/appError.ts"
import { apiFetch, apiRequest, isServerBusy, retryAfterDelay } from "./apiClient.ts"
import { clientVersionStore } from "./clientVersion.ts"
import {
  calendarContent,
  objectsWithNotesContent,
  requestArticlePreview,
  searchBlocks,
} from "./readEndpoints.ts"

/**
 * The paths that were requested since the start. `answers` has the server's answer to each path.
 */
const asked: string[] = []
const timesAsked = (path: string) => asked.filter(other => other === path).length

const answers: Record<string, RequestListener> = {
  "/api/busy-twice": (request, response) => {
    // The log already holds the current request, so the first two get 429 and the third succeeds,
    // just within the two default retries.
    if (timesAsked("/api/busy-twice") < 3) {
      response.writeHead(429, { "Retry-After": "1" }).end("later")
    } else response.end(JSON.stringify({ build: request.headers["x-client-build"] }))
  },
  "/api/busy": (_, response) => response.writeHead(429, { "Retry-After": "1" }).end(),
  "/api/down": (_, response) => response.writeHead(503).end("{}"),
  "/api/old": (_, response) => {
    // Names a higher build each time, 900, 901, then 902, which shows whose answer the store took
    // its number from.
    response.writeHead(426).end(JSON.stringify({ minBuild: `${899 + timesAsked("/api/old")}` }))
  },
  "/api/signed-out": (_, response) => response.writeHead(401).end("{}"),
  "/api/silent": () => {},
  "/api/cut-off": (_, response) => {
    // Promises 100 bytes but sends 8 and then drops the connection, after a delay that lets the
    // headers out first, so that reading the body fails rather than the request itself.
    response.writeHead(200, { "Content-Length": "100" }).write('{"done":')
    setTimeout(() => response.destroy(), 20)
  },
  ...Object.fromEntries(
    [200, 401, 426].map(status => [
      `/api/page/${status}`,
      (_, response) =>
        response.writeHead(status, { "Content-Type": "text/html" }).end("<h1>Who are you?</h1>"),
    ]),
  ),
  "/api/text": (_, response) => response.end("<p>hello</p>"),
  "/api/read/search": (_, response) => {
    const rows = [{ id: "b1", content: [{ type: "text", text: "a" }] }, { id: "b2" }, 7]
    response.end(JSON.stringify({ rows }))
  },
  "/api/read/calendar-content": (_, response) => response.writeHead(503).end(),
}

let server: Server

beforeAll(async () => {
  server = createServer((request, response) => {
    asked.push(request.url!)
    const answer = answers[request.url!]
    if (answer) answer(request, response)
    else response.writeHead(404).end()
  })
  await new Promise<void>(resolve => server.listen(0, "127.0.0.1", resolve))
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // Taken before the stub is set, which would otherwise call itself.
  const { fetch } = globalThis
  vi.stubGlobal("fetch", (path: string, init: RequestInit) => fetch(origin + path, init))
})

afterAll(() => {
  vi.unstubAllGlobals()
  server.closeAllConnections()
  server.close()
})

const offline = () => new AppError("errors.searchOffline")

test("a busy server is asked three times, then the request fails as busy", async () => {
  // Side by side, since each waits a second twice; the `catch` keeps `Promise.all` from rejecting.
  const [patient, refused] = await Promise.all([
    apiRequest("/api/busy-twice", {}, { offline }),
    apiRequest("/api/busy", {}, { offline }).catch(error => error),
  ])
  expect(patient).toEqual({ ok: true, status: 200, body: { build: "812" } })
  expect(isServerBusy(refused)).toBe(true)
  expect(timesAsked("/api/busy")).toBe(3)
})

test("503 is never asked again, and busy only for those who count it so", async () => {
  const plain = await apiRequest("/api/down", {}, { offline })
  expect([plain.ok, plain.status]).toEqual([false, 503])
  const reading = apiRequest("/api/down", {}, { offline, busy503: true })
  await expect(reading).rejects.toMatchObject({ name: "ServerBusyError" })
  // One request per call: `apiFetch` retries 429 only, and `busy503` merely changes what
  // `apiRequest` makes of the final answer.
  expect(timesAsked("/api/down")).toBe(2)
})

test("401 goes to the caller, and 426 marks the client outdated once", async () => {
  const onUnauthorized = vi.fn()
  const response = await apiFetch("/api/signed-out", {}, { onUnauthorized })
  expect(response.status).toBe(401)
  expect(onUnauthorized).toHaveBeenCalledTimes(1)

  await apiFetch("/api/old", {}, { outdated: false })
  expect(clientVersionStore.getState().outdated).toBe(false)
  await apiFetch("/api/old")
  await apiFetch("/api/old")
  // The first of the three answers, 900, was ignored by option; the second marks the client and
  // sets 901; the third, 902, finds it marked already and isn't read.
  expect(clientVersionStore.getState()).toMatchObject({ outdated: true, minBuild: 901 })
})

test.each([200, 401, 426])(
  "a page of a hotel or proxy with status %i counts as offline",
  async status => {
    const onUnauthorized = vi.fn()
    // The test before leaves the store marked as outdated.
    clientVersionStore.setState({ outdated: false })
    const asking = apiRequest(
      `/api/page/${status}`,
      { method: "POST" },
      { offline, onUnauthorized },
    )
    await expect(asking).rejects.toThrow("errors.searchOffline")
    expect(onUnauthorized).not.toHaveBeenCalled()
    expect(clientVersionStore.getState().outdated).toBe(false)
  },
)

test("time-outs and broken answers count as offline, an abort stays an abort", async () => {
  // The time-out's signal is made inside `apiFetch`, so `apiRequest` finds no aborted signal of
  // the caller and reports offline.
  const silent = apiRequest("/api/silent", {}, { offline, timeoutMs: 50 })
  await expect(silent).rejects.toThrow("errors.searchOffline")
  const cutOff = apiRequest("/api/cut-off", {}, { offline })
  await expect(cutOff).rejects.toThrow("errors.searchOffline")

  const controller = new AbortController()
  const waiting = apiRequest("/api/busy", { signal: controller.signal }, { offline })
  // Meant to fall into the wait of one second before the first retry.
  setTimeout(() => controller.abort(), 100)
  await expect(waiting).rejects.toMatchObject({ name: "AbortError" })
})

test("a body that is not JSON is empty, or the caller's error", async () => {
  expect((await apiRequest("/api/text", {}, { offline })).body).toEqual({})
  const strict = apiRequest("/api/text", {}, { offline, notJson: () => new Error("no JSON") })
  await expect(strict).rejects.toThrow("no JSON")
})

test("read endpoints normalise rows and fall back unless the server is busy", async () => {
  expect(await searchBlocks({ query: "a", limit: 10 })).toEqual({
    rows: [
      { id: "b1", content: '[{"type":"text","text":"a"}]' },
      { id: "b2", content: "[]" },
    ],
  })
  // Busy is the one failure that isn't hidden behind the fallback of returning the ids asked for.
  await expect(calendarContent({ objectIds: ["o1"] })).rejects.toThrow("errors.serverBusy")
  // The server has no answer for this path, so its 404 makes the read fail and the fallback run.
  const everything = await objectsWithNotesContent(async () => ["o1", "o2"])
  expect(everything).toEqual({ objectIds: ["o1", "o2"], fallback: true })
})

test("only addresses of the article service are sent to be looked up", async () => {
  const before = asked.length
  for (const link of [
    "http://127.0.0.1:5432/zevrin/articles/a",
    "https://zevrin.example@evil.example/zevrin/articles/a",
    "https://zevrin.example/admin",
    "file:///etc/passwd",
  ]) {
    expect(await requestArticlePreview(link)).toBeNull()
  }
  expect(asked).toHaveLength(before)
  await requestArticlePreview("https://zevrin.example/zevrin/articles/a1")
  expect(asked.at(-1)).toMatch(/^\/api\/zevrin\/preview\?url=https%3A%2F%2Fzevrin\.example%2F/)
})

const now = Date.parse("2026-01-01T00:00:00Z")

// Waits are kept within 1000 to 10,000 ms: 30 s is cut to 10 s, and a past date gives a negative
// wait, raised to 1 s. A missing header, or text that is neither number nor date, gives 5 s.
test.each([
  [null, 5000],
  ["soon", 5000],
  ["3", 3000],
  ["30", 10_000],
  ["0", 1000],
  ["Thu, 01 Jan 2026 00:00:07 GMT", 7000],
  ["Wed, 31 Dec 2025 00:00:00 GMT", 1000],
])("Retry-After %j waits %i ms", (header, wait) => {
  expect(retryAfterDelay(header, now)).toBe(wait)
})
