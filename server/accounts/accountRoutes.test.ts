/*
 * Asks the account routes over HTTP of one running server that all tests here share. Because its
 * store is shared as well, each test creates accounts under names of its own. The tests write the
 * cookie header by hand, so each request shows the server exactly the sessions that it names. Some
 * also reach into `server.store`, to plant a session or to see whether the version numbers have
 * jumped.
 */
import { createHash, randomUUID } from "node:crypto"
import { afterAll, beforeAll, expect, test } from "vitest"
import { dayMs } from "#model/dates/dayMath.ts"
import { createAccount, signInAt } from "../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../harness/testServer.ts"

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

/**
 * Without following the redirect, a successful sign-in stays visible as 303. The headers decide
 * whether the request comes as a known browser or from a certain network.
 */
const tryPassword = (password: string, headers: Readonly<Record<string, string>>) =>
  fetch(`${server.url}/api/auth/login`, {
    method: "POST",
    redirect: "manual",
    headers,
    body: new URLSearchParams({ name: "Ann", password }),
  })

test("an owner signs in at once where they have been before, whoever guesses the password from many networks", async () => {
  const first = await signInAt(server.url, { name: "Ann", password: "password of Ann" })
  // A cookie header takes only name and value, so attributes such as Path are cut off.
  const cookies = first.headers.getSetCookie().map(text => text.split(";", 1)[0])
  const cookie = cookies.find(text => text?.startsWith("morvi-known=")) ?? ""
  const fromManyNetworks = (count: number, passwordOf: (index: number) => string, prefix: string) =>
    Array.from({ length: count }, async (_, index) => {
      // The fourth group differs for each index, so no two requests share a /64 network. The
      // prefix keeps the strangers' networks apart from those of the guesses.
      const address = `2001:db8:${prefix}:${index}::1`
      return (await tryPassword(passwordOf(index), { "x-forwarded-for": address })).status
    })
  const guesses = fromManyNetworks(40, index => `guess ${index}`, "0")
  const statuses = Promise.all(guesses)
  // The owner asks only after a first guess has been answered, when the server is already at work
  // on the guesses.
  await Promise.any(guesses)
  const isIn = tryPassword("password of Ann", { cookie }).then(({ status }) => status)
  // More than can wait, even if some guesses have been answered by now.
  const strangers = fromManyNetworks(20, () => "password of Ann", "1")
  // `isIn` gives a number and `statuses` an array. If all 40 guesses were answered before the
  // owner, the race would yield the array and the check would fail.
  expect(await Promise.race([isIn, statuses])).toBe(303)
  // These have the right password too, but no cookie. So it is the cookie that spares the owner
  // the wait, not the password.
  expect(await Promise.all(strangers)).toContain(429)
  expect(await statuses).toContain(429)
})

/** A session as servers began it before 2027. */
const startOldSession = (accountId: string): string => {
  // A UUID has 36 characters, so seven letters are added.
  const token = randomUUID().padEnd(43, "a")
  server
    .store!.db.prepare("INSERT INTO sessions (token_hash, account_id, expires_at) VALUES (?, ?, ?)")
    .run(createHash("sha256").update(token).digest(), accountId, Date.now() + dayMs)
  return token
}

test("another service of the domain can't sign anybody in here, and old sessions go on", async () => {
  const ask = async (cookie: string) => {
    const headers = { cookie, "x-forwarded-proto": "https" }
    const { status, headers: answered } = await fetch(`${server.url}/api/auth/me`, { headers })
    return { status, cookies: answered.getSetCookie().join() }
  }
  const account = await createAccount(server, "Mallory")
  const plain = account.cookie
  const [, token] = plain.split("=")
  // The same token is refused under its plain name and accepted with the prefix `__Host-`.
  // Browsers take cookies with this prefix only over HTTPS, with Path=/ and without a Domain, so
  // no sibling host can set one.
  expect((await ask(plain)).status).toBe(401)
  expect((await ask(`__Host-morvi-session=${token}`)).status).toBe(200)

  const old = startOldSession(account.id)
  const first = await ask(`morvi-session=${old}`)
  expect(first.status).toBe(200)
  const successor = /__Host-morvi-session=[^;]+/.exec(first.cookies)![0]
  expect(first.cookies).toMatch(/Path=\/;.*Secure/)
  const next = await ask(`morvi-session=${old}; ${successor}`)
  expect(next.status).toBe(200)
  // Once the browser sends the successor, it gets no further session cookie.
  expect(next.cookies).not.toContain("morvi-session")
  expect((await ask(`morvi-session=${old}; ${plain}`)).status).toBe(401)
})

test("signing out also ends the old session that the browser has lost", async () => {
  const { id } = await createAccount(server, "Gil")
  const old = `morvi-session=${startOldSession(id)}`
  const ask = (path: string, cookie: string, method = "GET") =>
    fetch(server.url + path, { method, headers: { cookie } })
  const open = async () => {
    const { headers } = await ask("/api/auth/me", old)
    return /morvi-session=[^;]+/.exec(headers.getSetCookie().join())![0]
  }
  // Two tabs that open at once.
  const sessions = [old, await open(), await open()]
  const statuses = () =>
    Promise.all(sessions.map(async cookie => (await ask("/api/auth/me", cookie)).status))
  expect(await statuses()).toEqual([200, 200, 200])
  // Only the last successor is sent. The old session and the other successor must end because the
  // server knows that they belong together.
  await ask("/api/auth/logout", sessions[2]!, "POST")
  expect(await statuses()).toEqual([401, 401, 401])
})

test("whoever isn't signed in neither learns when others write nor moves the server's numbers", async () => {
  await createAccount(server, "Dan")
  const { firstVersion } = server.store!
  const before = firstVersion()
  // 2 ** 52 is about 4.5e15, far above a time in milliseconds. The first form names no run of the
  // server, the second names an invented one.
  for (const known of [2 ** 52, `${2 ** 52}.abc-1`]) {
    const path = `/api/auth/logout?lastOp=${known}`
    const answer = await fetch(server.url + path, { method: "POST" })
    expect(await answer.json()).toEqual({ restoredFrom: 0 })
  }
  expect(firstVersion()).toBeLessThan(before + dayMs)
})

test("whatever a device says that it knows, the server goes on counting", async () => {
  const { cookie } = await createAccount(server, "Eve")
  const { firstVersion } = server.store!
  const unknown = 2 ** 52
  const unsigned = `${unknown}.abc-1-${Math.floor(unknown / 1000)}-${"0".repeat(32)}`
  const ask = (known: string) =>
    fetch(`${server.url}/api/auth/powersync/token?lastOp=${known}`, { headers: { cookie } })
  const { serverStart } = (await (await ask("0")).json()) as { serverStart: string }
  // The last one is 8,000 characters long, which still fits into the 16 KiB that Node allows by
  // default for the head of a request.
  const endless = ["Infinity", "-Infinity", "NaN", "1e999", "..", "1.".repeat(4000)]
  // The last one joins a real start of this server with a number that it hasn't reached.
  const invented = [`${unknown}`, `${unknown}.abc-1`, unsigned, `${unknown}.${serverStart}`]
  for (const known of [...endless, ...invented]) {
    const before = firstVersion()
    expect((await ask(known)).status, known).toBe(200)
    expect(firstVersion(), known).toBeLessThan(before + dayMs)
  }
  // After all these claims, the server must still be able to write a new account.
  await createAccount(server, "Fay")
})

test("who owns a device's notes is asked of the server in one way only", async () => {
  const { id, cookie } = await createAccount(server, "Bob")
  const ask = async (body: string, headers: Readonly<Record<string, string>> = { cookie }) => {
    const init = { method: "POST", headers, body }
    return (await fetch(`${server.url}/api/auth/device-owner`, init)).status
  }
  expect(await ask(JSON.stringify({ id }), {})).toBe(401)
  // Neither text that isn't JSON nor JSON without a string as `id` may cause anything but a 400,
  // however deeply it is nested.
  const broken = ["", "{", "[]", '{"id":["a"]}', "[".repeat(10_000)]
  expect(await Promise.all(broken.map(body => ask(body)))).toEqual(broken.map(() => 400))
  expect(await ask(JSON.stringify({ id, password: "a".repeat(100_000) }))).toBe(413)
  // A password that isn't a string counts as none, so the question is answered without a check.
  expect(await ask(JSON.stringify({ id, password: { length: 1 } }))).toBe(200)
})
