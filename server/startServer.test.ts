/*
 * Starts one server on a temporary folder and speaks to it through `fetch`, bare sockets and web
 * sockets. Nearly all tests share that server and its database, so accounts made by one test are
 * still there for the next; each test therefore signs in under names of its own. A test that
 * changes shared state, such as the database mode, puts it back before it ends.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { connect } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterAll, beforeAll, expect, test, vi } from "vitest"
import { WebSocket } from "ws"
import { setUpFrame } from "../harness/syncFrames.ts"
import { signInAt } from "../harness/testClient.ts"
import { createAccount } from "./accounts/accounts.ts"
import { hashPassword } from "./accounts/passwords.ts"
import { type RunningServer, startServer } from "./startServer.ts"

let folder: string
let server: RunningServer

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "morvi-"))
  const appDir = join(folder, "app")
  mkdirSync(join(appDir, "assets"), { recursive: true })
  writeFileSync(join(appDir, "index.html"), "<title>morvi-os</title><body>the application</body>")
  writeFileSync(join(appDir, "version.json"), "{}")
  writeFileSync(join(appDir, "assets", "client-1a2b.wasm"), "wasm")
  // Lies beside the application's folder, not in it. The tests of odd paths below try to reach it.
  writeFileSync(join(folder, "secret.txt"), "secret")
  // Port 0 lets the system choose a free one. The build number and the host name are what later
  // tests compare with: 799 is refused and 812 isn't, and the host is asked for in small letters.
  server = await startServer({
    dataDir: join(folder, "data"),
    port: 0,
    appDir,
    minBuild: 800,
    publicHosts: ["Notes.example"],
  })
})

afterAll(async () => {
  await server.close()
  rmSync(folder, { recursive: true })
})

/**
 * Redirects aren't followed, so that tests can look at the status and the `location` of the first
 * answer.
 */
const ask = (path: string, options: RequestInit = {}) =>
  fetch(server.url + path, { redirect: "manual", ...options })

const login = (name: string, password: string, redirect = "/app/") =>
  signInAt(server.url, { name, password, redirect })

/**
 * Keeps the part before the first semicolon, the name and value. The attributes behind it don't
 * belong in a request's `cookie` header.
 */
const cookieOf = (response: Response) => response.headers.get("set-cookie")!.split(";")[0]!

test("a start that fails leaves the notes to the next one", async () => {
  const options = { dataDir: join(folder, "other"), port: 0 }
  const serveApp = () => Promise.reject(new Error("the disk is full"))
  await expect(startServer({ ...options, serveApp })).rejects.toThrow("full")
  // Uses the same data folder as the failed start, so it only succeeds if that one left the folder
  // usable.
  await (await startServer(options)).close()
})

test("the sign-in page is the application's, with a form before it", async () => {
  const asked = await ask("/api/auth/login?redirect=%2Fapp%2F")
  const page = await (await ask(asked.headers.get("location")!)).text()
  expect(page).toMatch(/<body>.*<form .*<\/form>.*the application/s)
})

test("a name belongs to the password that it came with, until the session ends", async () => {
  expect((await ask("/api/auth/me")).status).toBe(401)
  const first = await login("Ann", "right one")
  expect(first.status).toBe(303)
  expect(first.headers.get("set-cookie")).toMatch(/HttpOnly; SameSite=Lax/)
  // Small letters and a blank at the end still lead to Ann's account. If the name counted as new,
  // this password of five characters would be refused with 400 for its length, as the test of
  // short passwords shows.
  expect((await login("ann ", "wrong")).status).toBe(401)
  expect((await login("Ann", "")).status).toBe(400)

  const headers = { cookie: cookieOf(first) }
  const account = await (await ask("/api/auth/me", { headers })).json()
  expect(account).toMatchObject({ access: "ok", user: { displayName: "Ann" } })
  expect(server.store.readRow("users", account.user.id)?.display_name).toBe("Ann")
  // The same account in another browser.
  const again = await ask("/api/auth/me", {
    headers: { cookie: cookieOf(await login("ANN", "right one")) },
  })
  expect((await again.json()).user.id).toBe(account.user.id)

  expect((await ask("/api/auth/logout", { method: "POST", headers })).status).toBe(200)
  // The cookie is the one that was accepted above, so the session has ended on the server and not
  // just in the browser.
  expect((await ask("/api/auth/me", { headers })).status).toBe(401)
})

test("a new name is asked about, and its password stays on the server", async () => {
  const asked = await ask("/api/auth/login", {
    method: "POST",
    body: new URLSearchParams({ name: "<b>Mistype", password: "secret word" }),
  })
  const page = await asked.text()
  expect([asked.status, asked.headers.get("set-cookie")]).toEqual([200, null])
  expect(page).not.toContain("<b>Mistype")
  expect(page).not.toContain("secret word")
  // The pattern finds the name whatever its beginning looks like in the table. `pluck` changes the
  // statement itself, so the later `count.get()` also returns a bare number.
  const count = server.store.db.prepare("SELECT count(*) FROM accounts WHERE name LIKE '%Mistype'")
  expect(count.pluck().get()).toBe(0)
  const ticket = /name="ticket" value="([^"]+)"/.exec(page)![1]!
  // The password is repeated with one letter changed, “wood” for “word”. The answer holds the same
  // ticket again, so the person can try once more, and there is still no account.
  const fields = { name: "<b>Mistype", ticket, password: "secret wood" }
  const other = await ask("/api/auth/login", { method: "POST", body: new URLSearchParams(fields) })
  expect([other.status, await other.text()]).toEqual([400, expect.stringContaining(ticket)])
  expect(count.get()).toBe(0)
  // A ticket that the server didn't give out is answered with 409, unlike a password that differs.
  const forged = new URLSearchParams({ name: "Mistype", ticket: "none" })
  expect((await ask("/api/auth/login", { method: "POST", body: forged })).status).toBe(409)
})

test("only a new password must have eight characters", async () => {
  expect((await login("Brief", "1234567")).status).toBe(400)
  // Writes the account directly, past the sign-in form that has just refused these seven
  // characters. The same password then works, so the length isn't checked for an existing account.
  createAccount(server.store, { name: "Brief", password: await hashPassword("1234567") }, "en")
  expect((await login("Brief", "1234567")).status).toBe(303)
})

test("who guesses through the same proxy locks nobody out", async () => {
  await login("Proxied", "right one")
  const from = (address: string, password: string) =>
    ask("/api/auth/login", {
      method: "POST",
      headers: { "x-forwarded-for": `127.0.0.1, ${address}` },
      body: new URLSearchParams({ name: "Proxied", password }),
    })
  // The guesses share the first forwarded address and differ from the later sign-in only in the
  // last one. They are sent at once, without waiting for each other.
  const guesses = Array.from({ length: 12 }, () => from("10.0.0.6", "wrong"))
  // The first guess can still be checked when the last one is refused.
  await Promise.any(guesses.map(async guess => expect((await guess).status).toBe(429)))
  expect((await from("10.0.0.7", "right one")).status).toBe(303)
})

test("a full disk keeps nobody from reading", async () => {
  const cookie = cookieOf(await login("Reader", "password"))
  const { db } = server.store
  db.exec("UPDATE sessions SET expires_at = expires_at - 2 * 86400000")
  db.exec("DELETE FROM guides")
  db.pragma("query_only = 1")
  try {
    for (const path of ["/api/auth/me", "/api/auth/powersync/token"]) {
      expect((await ask(path, { headers: { cookie } })).status).toBe(200)
    }
    // Swallows one expected error message. Further ones still reach the console.
    vi.spyOn(console, "error").mockImplementationOnce(() => {})
    const refused = await login("Reader", "password")
    expect([refused.status, await refused.text()]).toEqual([
      503,
      expect.stringMatching(/role="alert"/),
    ])
  } finally {
    // Stands in `finally` because the other tests use the same connection and would fail at their
    // first write.
    db.pragma("query_only = 0")
  }
})

test("two first sign-ins at once make one account", async () => {
  const answers = await Promise.all([
    login("Twin", "the same"),
    login("Twin", "the same"),
    login("Twin", "another"),
  ])
  // It isn't settled which request comes first. If “another” wins, both others may be refused, so
  // the test asks for at least one success and exactly one account.
  expect(answers.filter(answer => answer.status === 303).length).toBeGreaterThan(0)
  const count = server.store.db.prepare("SELECT count(*) FROM accounts WHERE name = 'Twin'").pluck()
  expect(count.get()).toBe(1)
})

// Only a target that stays below `/app/` is kept; the others fall back to `/app/`. Browsers read
// `//host` as another site and treat a backslash like a slash, and `..` would climb out of the
// folder.
test.each([
  ["/app/#/o/1", "/app/#/o/1"],
  ["https://evil.example/app/", "/app/"],
  ["//evil.example/app/", "/app/"],
  ["/\\evil.example/app/", "/app/"],
  ["/app/../api/auth/logout", "/app/"],
])("after the sign-in %s leads to %s", async (wanted, location) => {
  expect((await login("Redirected", "password", wanted)).headers.get("location")).toBe(location)
})

test("pages of other sites change nothing", async () => {
  const cookie = cookieOf(await login("Cautious", "password"))
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {})
  // Browsers send the origin `null` where they don't want to name one, for example from a
  // sandboxed frame.
  const others: Record<string, string>[] = [
    { origin: "https://evil.example" },
    { origin: "https://evil.example", "sec-fetch-site": "cross-site" },
    { origin: "null" },
  ]
  for (const foreign of others) {
    const answer = await ask("/api/auth/logout", {
      method: "POST",
      headers: { cookie, ...foreign },
    })
    expect([answer.status, await answer.text()]).toEqual([403, expect.stringContaining("proxy")])
  }
  // Two of the three requests came from this origin, but it is logged once.
  expect(warn.mock.calls.flat().filter(text => text.includes("evil.example"))).toHaveLength(1)
  warn.mockRestore()
  // The session still works, so none of the refused requests has signed the person out.
  expect((await ask("/api/auth/me", { headers: { cookie } })).status).toBe(200)
  const own = { cookie, origin: server.url }
  expect((await ask("/api/auth/logout", { method: "POST", headers: own })).status).toBe(200)
})

test("clients of an old build are told which one they need", async () => {
  const old = await ask("/api/auth/me", { headers: { "x-client-build": "799" } })
  expect([old.status, await old.json()]).toEqual([426, { minBuild: 800 }])
  // A newer build gets as far as the check of the session, and without a cookie that gives 401.
  expect((await ask("/api/auth/me", { headers: { "x-client-build": "812" } })).status).toBe(401)
})

test("the application's files have their types, and a missing one is missing", async () => {
  const page = await ask("/app/")
  expect(await page.text()).toContain("the application")
  const wasm = await ask("/app/assets/client-1a2b.wasm")
  // Browsers compile WebAssembly while it loads only if it has this type.
  expect(wasm.headers.get("content-type")).toBe("application/wasm")
  expect(wasm.headers.get("cache-control")).toContain("immutable")
  expect((await ask("/app/version.json")).headers.get("cache-control")).toBe("no-store")
  expect((await ask("/app/assets/client-old.js")).status).toBe(404)
  const short = await ask("/")
  expect(short.headers.get("location")).toBe("/app/")
  // Without a network, browsers follow it from memory.
  expect(short.headers.get("cache-control")).toMatch(/max-age=\d{6}/)
  // The path moves behind the `#`, where the application reads it; browsers don't send that part
  // to a server.
  expect((await ask("/o/1/b/2")).headers.get("location")).toBe("/app/#/o/1/b/2")
})

/** The status for a path that is sent unchanged. `fetch` would normalize it. */
const rawStatus = (path: string, host = "localhost") =>
  new Promise<string>((resolve, reject) => {
    // `Connection: close` makes the server end the connection after its answer. The promise waits
    // for that end and resolves with the whole text, head and body.
    const socket = connect(server.port, "127.0.0.1", () =>
      socket.write(`GET ${path} HTTP/1.1\r\nHost: ${host}\r\nConnection: close\r\n\r\n`),
    )
    let text = ""
    socket.on("data", data => (text += data))
    socket.on("end", () => resolve(text))
    socket.on("error", reject)
  })

// `%2e` is a dot, `%2f` a slash and `%5c` a backslash, so some of these paths climb only once they
// are decoded. `%00` is a zero byte, and `%zz` can't be decoded at all.
test.each([
  "/app/../secret.txt",
  "/app/%2e%2e/secret.txt",
  "/app/..%2fsecret.txt",
  "/app/assets/..%2f..%2fsecret.txt",
  "/app/..%5csecret.txt",
  "/app//etc/passwd",
  "/app/%00",
  "/app/%zz",
])("%s leads to no file", async path => {
  const answer = await rawStatus(path)
  expect(answer).toMatch(/^HTTP\/1.1 404/)
  expect(answer).not.toContain("secret")
})

test.each([
  ["//", "localhost", 400],
  ["/app/", "evil.example", 421],
  ["/app/", "evil.example:4310", 421],
  ["/app/", "127.0.0.1.evil.example", 421],
  ["/app/", "", 421],
  ["/app/", "notes.example", 200],
  ["/app/", "[::1]:4310", 200],
])("%s at the host %j answers %i", async (path, host, status) => {
  expect(await rawStatus(path, host)).toMatch(`HTTP/1.1 ${status}`)
})

test("garbage on the sync socket closes that socket only", async () => {
  const open = () => new WebSocket(`${server.url.replace("http", "ws")}/sync-service/sync/stream`)
  const broken = [Buffer.from("x"), Buffer.alloc(6), Buffer.from([0, 0, 0, 0, 4, 0, 0])]
  // The last frame holds a list of 10,001 entries, 10,000 empty objects and a number.
  for (const garbage of [...broken, setUpFrame("{"), setUpFrame(`[${"{},".repeat(10_000)}1]`)]) {
    const socket = open()
    await new Promise(resolve => socket.on("open", resolve))
    // Listens before the garbage is sent, so the event can't be missed. If the server kept the
    // socket open, the test would run into its time limit.
    const closed = new Promise(resolve => socket.on("close", resolve))
    socket.send(garbage)
    await closed
  }
  expect((await ask("/app/")).status).toBe(200)
})

test("a proxy that passes on no web sockets is named in the log", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {})
  // A plain request with this header but without an upgrade is what arrives when a proxy drops the
  // `Upgrade` header.
  const headers = { "sec-websocket-key": "x" }
  expect((await ask("/sync-service/sync/stream", { headers })).status).toBe(400)
  expect(warn).toHaveBeenCalledWith(expect.stringContaining("proxy_set_header Upgrade"))
  warn.mockRestore()
})

test("only a valid token opens a stream", async () => {
  const cookie = cookieOf(await login("Streamer", "password"))
  const credentials = await (await ask("/api/auth/powersync/token", { headers: { cookie } })).json()
  expect(credentials.endpoint).toBe(`${server.url}/sync-service`)
  const stream = (token: string, body = "{}") =>
    fetch(`${credentials.endpoint}/sync/stream`, {
      method: "POST",
      headers: { authorization: `Token ${token}` },
      body,
    })
  // A token is the claims and their signature, joined by a dot. The list below joins changed
  // claims with a genuine signature, and genuine claims with none. The changed ones expire far in
  // the future, so that their age can't be the reason for the 401.
  const [claims, signature] = credentials.token.split(".")
  const forged = Buffer.from(JSON.stringify({ userId: "x", expiresAt: 1e15 })).toString("base64url")
  for (const token of ["", "x.y", `${forged}.${signature}`, `${claims}.`]) {
    expect((await stream(token)).status).toBe(401)
  }
  // From here on the token is valid, so the statuses are about the body: broken JSON gives 400,
  // and 20,000 buckets are too many.
  expect((await stream(credentials.token, "{")).status).toBe(400)
  const buckets = Array.from({ length: 20_000 }, (_, after) => ({ name: "x", after }))
  expect((await stream(credentials.token, JSON.stringify({ buckets }))).status).toBe(413)
  const answer = await stream(credentials.token)
  const reader = answer.body!.getReader()
  // The stream is one JSON value per line. This takes the first line of the first chunk.
  const line = new TextDecoder().decode((await reader.read()).value)
  expect(JSON.parse(line.split("\n")[0]!)).toHaveProperty("checkpoint")

  // Signing out ends the open stream and makes its token invalid.
  await ask("/api/auth/logout", { method: "POST", headers: { cookie } })
  // Reads until the server ends the body. Were the stream to outlive the session, this loop would
  // wait until the test's time limit.
  while (!(await reader.read()).done);
  expect((await stream(credentials.token)).status).toBe(401)
})
