/*
 * Runs the password command as a child process against the database of a running test server, then
 * checks the result over HTTP and in the store. The first test uses the server shared through
 * `beforeAll`; the second starts its own closed one. In both, the new password is read from the
 * command's output and then used to sign in.
 */
import { execFile } from "node:child_process"
import { promisify } from "node:util"
import { afterAll, beforeAll, expect, test } from "vitest"
import { createAccount, signInAt } from "../harness/testClient.ts"
import { startTestServer, type TestServer } from "../harness/testServer.ts"

/**
 * Rejects when the command exits with an error code; the message then includes its stderr, which
 * the `toThrow` checks rely on.
 */
const run = promisify(execFile)

let server: TestServer

beforeAll(async () => {
  server = await startTestServer({ keepAliveMs: 100 })
})
afterAll(() => server.close())

/**
 * The default is evaluated at each call, so `server` is already set. Cutting the last path segment
 * turns `/tmp/a/b.db` into `/tmp/a`.
 */
const newPassword = (name: string, { database } = server) =>
  run(process.execPath, [
    ...["--import", "tsx", "server/password.ts", name],
    ...["--data-dir", database.replace(/\/[^/]*$/, "")],
  ])

test("whoever runs the server gives an account a new password, which ends its sessions", async () => {
  const { cookie } = await createAccount(server, "Forgetful")
  const grant = await fetch(`${server.url}/api/auth/powersync/token`, { headers: { cookie } })
  const { endpoint, token } = (await grant.json()) as { endpoint: string; token: string }
  // The body stays unread until the password has changed. Reading it finishes only when the stream
  // ends, so one left open would time the test out.
  const stream = await fetch(`${endpoint}/sync/stream`, {
    method: "POST",
    headers: { authorization: `Token ${token}` },
    body: "{}",
  })
  expect(stream.status).toBe(200)
  const { stdout } = await newPassword("forgetful")
  // The password is the last word printed, and base64url contains no spaces.
  const password = stdout.trim().split(" ").at(-1)!
  const me = await fetch(`${server.url}/api/auth/me`, { headers: { cookie } })
  expect(me.status).toBe(401)
  // The stream of a connected device ends, too.
  await stream.text()
  const answer = await signInAt(server.url, { name: "Forgetful", password, redirect: "/app/" })
  expect(answer.status).toBe(303)
  await expect(newPassword(" ")).rejects.toThrow("Name the account")
  const half = run(process.execPath, ["--import", "tsx", "server/password.ts", "Ann", "Smith"])
  await expect(half).rejects.toThrow('quotation marks: "Ann Smith"')
})

test("a closed server takes only names that whoever runs it has made, and sends the others there", async () => {
  const closed = await startTestServer({ isClosed: true })
  try {
    const fields = { name: "Ann", password: "password of Ann" }
    const refused = await signInAt(closed.url, fields, "en")
    expect(refused.status).toBe(403)
    expect(await refused.text()).toMatch(/whoever runs this server.*The notes on this device stay/)
    expect(closed.store!.db.prepare("SELECT 1 FROM accounts").all()).toEqual([])

    const { stdout } = await newPassword("Ann", closed)
    expect(stdout).toContain("“Ann” is a new account")
    const { db } = closed.store!
    const notes = () => db.prepare("SELECT title FROM objects").pluck().all()
    // The command inserts only the account row; notes come with the first sign-in.
    expect(notes()).toEqual([])
    const password = stdout.trim().split(" ").at(-1)!
    const signIn = () => signInAt(closed.url, { name: "ann", password }, "en")
    // Two sign-ins at once must still create “Home” only once.
    for (const answer of await Promise.all([signIn(), signIn()])) expect(answer.status).toBe(303)
    expect(notes()).toEqual(["Home"])
  } finally {
    await closed.close()
  }
})
