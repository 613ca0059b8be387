/*
 * Asks each route that isn't marked open, first without a session and then as another account, and
 * expects 401 and 404. The cases come from the `routes` table itself, so a further route is tested
 * as soon as it is listed there.
 */
import { afterAll, beforeAll, expect, test } from "vitest"
import type { SyncedTable } from "#exchange/syncedTables.ts"
import { spaceOf } from "../harness/simulatedDevice.ts"
import { createAccount, type TestAccount } from "../harness/testClient.ts"
import { startTestServer, type TestServer } from "../harness/testServer.ts"
import { routes } from "./routes.ts"

let server: TestServer
let owner: TestAccount
let stranger: TestAccount

beforeAll(async () => {
  server = await startTestServer()
  owner = await createAccount(server, "Owner")
  stranger = await createAccount(server, "Stranger")
  const store = server.store!
  const space_id = spaceOf(store, { id: owner.id, name: "" })
  store.writeRow("objects", { id: "own", space_id, title: "", class_id: "x", properties: "{}" })
  const job = { id: "own", user_id: owner.id, size: 1, created_at: "2026" }
  store.writeRow("export_jobs", { ...job, status: "done", expires_at: "2999" })
  store.writeRow("import_jobs", { ...job, status: "uploading" })
})
afterAll(() => server.close())

/**
 * Each parameter becomes `own`, the id that the rows above share: `/x/:id` is asked as `/x/own`. A
 * route that names no table for `id` is only tested without a session.
 */
const closed = routes.flatMap(route => {
  if (route.open) return []
  const names: Readonly<Record<string, SyncedTable | null>> = route.names ?? {}
  const path = route.path.replace(/:\w+/g, "own")
  return [{ method: route.method, path, table: names.id ?? null }]
})

const ask = async (method: string, path: string, headers: Record<string, string> = {}) =>
  (await fetch(server.url + path, { method, headers })).status

test.each(closed)("$method $path is for its owner only", async ({ method, path, table }) => {
  expect(await ask(method, path)).toBe(401)
  if (!table) return
  // A missing row could also explain a 404, so the row must exist first.
  expect(server.store!.readRow(table, "own"), `a row of ${table} to ask for`).toBeDefined()
  expect(await ask(method, path, { cookie: stranger.cookie })).toBe(404)
})
