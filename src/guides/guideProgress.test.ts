/*
 * Checks progress through a guide end to end, with a fresh server and two clients of one account
 * for each test. Matching events emitted on the first client are recorded as steps, and the second
 * client sees them once its own reload finds the synced rows. As it isn't known when rows arrive,
 * expectations about them are retried for up to ten seconds. The clients are closed before the
 * server they talk to.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import {
  createAccount,
  openClient,
  type TestAccount,
  type TestClient,
} from "../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../harness/testServer.ts"

let server: TestServer
let account: TestAccount
let clients: TestClient[]

beforeEach(async () => {
  server = await startTestServer()
  account = await createAccount(server, "ada")
  clients = await Promise.all([openClient(server, account), openClient(server, account)])
})

afterEach(async () => {
  for (const client of clients) await client.close()
  await server.close()
})

const start = async (guide: string) => {
  const address = `${server.url}/api/guides/${guide}/start`
  const answer = await fetch(address, { method: "POST", headers: { cookie: account.cookie } })
  return (await answer.json()) as { objectId?: string; created?: boolean; error?: string }
}

/**
 * The store holds only what was last read, so every look reloads first. Without any progress the
 * result is undefined, hence the optional chaining at the callers.
 */
const stateOf = async ({ data }: TestClient) => {
  await data.reloadGuides()
  return data.guidesStore.getState().states.get("onboarding")
}

test("using the application completes a guide, on all devices", { timeout: 30_000 }, async () => {
  const [a, b] = clients as [TestClient, TestClient]
  const { objectId, created } = await start("onboarding")
  expect(created).toBe(true)
  expect(await start("onboarding")).toEqual({ objectId, created: false })
  expect((await start("related-notes")).error).toBe("not_found")
  await vi.waitFor(async () => expect((await stateOf(a))?.objectId).toBe(objectId), 10_000)

  const completed: unknown[] = []
  a.data.onAnyEvent((name, payload) => name === "guide.completed" && completed.push(payload))
  a.data.startStepTracking()
  const { emitEvent } = a.data
  const note = { objectId: "n", blockId: "b" }
  // An edit that leaves the block empty must not complete the "write" step, so isDone is still
  // false for it below.
  emitEvent("block.edited", { ...note, nonEmpty: false })
  emitEvent("block.indented", { objectId: "n", count: 1 })
  emitEvent("block.indented", { objectId: "n", count: 1 })
  emitEvent("search.performed", { scope: "quick" })
  emitEvent("object.created", { objectId: "t", classId: "RootTask" })
  emitEvent("link.created", { objectId: "n", targetId: "t", createdTarget: false })
  const isDone = (step: string) =>
    a.data.isStepDone(a.data.guidesStore.getState(), "onboarding", step)
  expect(["write", "indent"].map(isDone)).toEqual([false, true])
  // Of the six events, the empty edit matches nothing and the second indent repeats a step, which
  // leaves four: indent, search, object and link.
  await vi.waitFor(async () => expect((await stateOf(b))?.steps.size).toBe(4), 10_000)
  expect((await stateOf(b))?.completedAt).toBeNull()

  emitEvent("block.edited", { ...note, nonEmpty: true })
  for (const client of [a, b]) {
    await vi.waitFor(async () => expect((await stateOf(client))?.completedAt).toBeTruthy(), 10_000)
  }
  // However often the first client reloads while waiting, the completion is announced once.
  expect(completed).toEqual([{ guideId: "onboarding" }])
})

test("first times stay, and guides are in the language of the device", async () => {
  const [a] = clients as [TestClient]
  const first = "2026-01-01T00:00:00.000Z"
  // Retried because writing throws until the user's own row has been synced.
  await vi.waitFor(() => a.data.writeGuideState("onboarding", { seenAt: first }), 10_000)
  await a.data.writeGuideState("onboarding", { seenAt: "2026-02-01T00:00:00.000Z" })
  await a.data.writeGuideState("onboarding", { dismissedAt: first })
  expect(await stateOf(a)).toMatchObject({
    seenAt: Date.parse(first),
    dismissedAt: Date.parse(first),
  })
  const name = async () => {
    await a.data.reloadGuides()
    return a.data.guidesStore.getState().guides.find(({ id }) => id === "onboarding")?.name
  }
  await vi.waitFor(async () => expect(await name()).toBe("新手指南"), 10_000)
  // The rows are stored locally by now, so a reload alone brings the other language and nothing
  // has to be waited for.
  a.data.setLanguage("en")
  expect(await name()).toBe("First steps")
})
