import { execFile } from "node:child_process"
import { promisify } from "node:util"
import { afterAll, beforeAll, expect, test } from "vitest"
import { createAccount, signInAt } from "../harness/testClient.ts"
import { startTestServer, type TestServer } from "../harness/testServer.ts"

const run = promisify(execFile)

let server: TestServer

beforeAll(async () => {
  server = await startTestServer({ keepAliveMs: 100 })
})
afterAll(() => server.close())

const newPassword = (name: string) =>
  run(process.execPath, [
    ...["--import", "tsx", "server/password.ts", name],
    ...["--data-dir", server.database.replace(/\/[^/]*$/, "")],
  ])

test("whoever runs the server gives an account a new password, which ends its sessions", async () => {
  const { cookie } = await createAccount(server, "Forgetful")
  const grant = await fetch(`${server.url}/api/auth/powersync/token`, { headers: { cookie } })
  const { endpoint, token } = (await grant.json()) as { endpoint: string; token: string }
  const stream = await fetch(`${endpoint}/sync/stream`, {
    method: "POST",
    headers: { authorization: `Token ${token}` },
    body: "{}",
  })
  expect(stream.status).toBe(200)
  const { stdout } = await newPassword("forgetful")
  const password = stdout.trim().split(" ").at(-1)!
  const me = await fetch(`${server.url}/api/auth/me`, { headers: { cookie } })
  expect(me.status).toBe(401)
  // The stream of a connected device ends, too.
  await stream.text()
  const answer = await signInAt(server.url, { name: "Forgetful", password, redirect: "/app/" })
  expect(answer.status).toBe(303)
  await expect(newPassword("nobody")).rejects.toThrow("There is no account named “nobody”")
  const half = run(process.execPath, ["--import", "tsx", "server/password.ts", "Ann", "Smith"])
  await expect(half).rejects.toThrow('quotation marks: "Ann Smith"')
})
