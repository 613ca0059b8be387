/*
 * Runs whole imports over HTTP against a real server in its own process with a small heap. A test
 * makes an account, uploads a package built from generated notes and polls the import's status
 * until it has the expected value. The later two also confirm the import, and the last one stops
 * the server in between.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { folderOf, uploadPackage } from "../../harness/importPackages.ts"
import { childrenOf, isRunning } from "../../harness/processes.ts"
import { createAccount, type TestAccount } from "../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../harness/testServer.ts"

let server: TestServer

/** A server with little memory, whose imports get even less. */
beforeEach(async () => {
  // Has to be set before the server starts, since a process gets its environment when it is
  // created.
  vi.stubEnv("NODE_OPTIONS", "--max-old-space-size=300")
  server = await startTestServer({ place: "own process" })
})

afterEach(async () => {
  vi.unstubAllEnvs()
  await server.close()
})

const sendAs =
  ({ cookie }: TestAccount) =>
  (path: string, init: RequestInit = {}) =>
    fetch(server.url + path, { ...init, headers: { cookie } })

const upload = async (account: TestAccount, files: Readonly<Record<string, string>>) =>
  uploadPackage(
    (path, init) =>
      fetch(server.url + path, { ...init, headers: { ...init.headers, cookie: account.cookie } }),
    { source: "obsidian", fileName: "v.zip", content: await folderOf("obsidian", files) },
  )

/**
 * Polls until status and error both match, so a wrong end state fails only after 50 seconds.
 * Without a fourth argument the error must be null.
 */
const reach = (account: TestAccount, id: string, status: string, error: string | null = null) =>
  vi.waitFor(
    async () => {
      const answer = await sendAs(account)(`/api/imports/${id}`)
      expect(await answer.json()).toEqual({ status, error })
    },
    { timeout: 50_000, interval: 100 },
  )

const notes = (count: number, text: string) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`${index}.md`, text]))

test("a package that takes too much memory is refused, and the server goes on", async () => {
  const ann = await createAccount(server, "Ann")
  // 10 notes of 250,000 lines make 2.5 million list items from only 10 million characters.
  const id = await upload(ann, notes(10, "- a\n".repeat(250_000)))
  await reach(ann, id, "rejected", "too_big_to_process")
  await reach(ann, await upload(ann, notes(1, "small")), "ready")
})

test("an import that needs more memory than it began with begins again, and ends well", async () => {
  const ann = await createAccount(server, "Ann")
  const id = await upload(ann, notes(1, "- a line\n".repeat(50_000)))
  await reach(ann, id, "ready")
  await sendAs(ann)(`/api/imports/${id}/confirm`, { method: "POST", body: "{}" })
  await reach(ann, id, "done")
})

test.runIf(process.platform === "linux")(
  "an import ends with a killed server, and goes on after its next start",
  async () => {
    const ann = await createAccount(server, "Ann")
    // 3000 lines are more than the 200 blocks of a batch in `importNotes`, so the notes are
    // written in several batches and a stop can fall between them.
    const id = await upload(ann, notes(12, "- a line\n".repeat(3000)))
    await reach(ann, id, "ready")
    await sendAs(ann)(`/api/imports/${id}/confirm`, { method: "POST", body: "{}" })
    // The children are looked up while the server still runs, as its pid leads to them only until
    // then.
    const processes = await vi.waitFor(async () => {
      const found = await childrenOf(server.pid!)
      expect(found).not.toEqual([])
      return found
    })
    await server.stop()
    await vi.waitFor(async () =>
      expect(await Promise.all(processes.map(isRunning))).not.toContain(true),
    )
    await server.restart()
    await reach(ann, id, "done")
  },
  60_000,
)
