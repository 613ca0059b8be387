/*
 * Checks that devices give a server back what it lost, in two situations where it is hard to
 * notice the loss: its clock runs a day behind after the restore, or it returns with the same
 * memory and so looks like the same process. Each test starts from a note shared by two devices,
 * makes a backup, writes more and restores. It then compares the texts in the server's database
 * and on both devices, and ends with a new edit that must win over the recovered one.
 */
import Database from "better-sqlite3"
import { afterEach, expect, test } from "vitest"
import { dayMs } from "#model/dates/dayMath.ts"
import { createNote, line, openOn, settle, shows, topBlocks, write } from "./openNotes.ts"
import { claimHighNumbers, createAccount, openClient, type TestClient } from "./testClient.ts"
import { startPage } from "./testDevices.ts"
import { startTestServer, type TestServer } from "./testServer.ts"

let server: TestServer
const clients: TestClient[] = []

afterEach(async () => {
  // `splice(0)` empties the shared list as it hands over the clients, so the next test starts with
  // none. They close before the server they talk to.
  await Promise.all(clients.splice(0).map(client => client.close()))
  await server.close()
})

/** Starts a server, and shows a note with "one" and "two" on two devices. */
const openPlan = async () => {
  // A slow clock and repeated random numbers replace globals, which a separate process keeps away
  // from the test and its clients.
  server = await startTestServer({ place: "own process" })
  await claimHighNumbers(server)
  const account = await createAccount(server, "Ada")
  const [laptop, phone] = [await openClient(server, account), await openClient(server, account)]
  // Registered before the note is made, so that `afterEach` closes both even if a later step
  // fails.
  clients.push(laptop, phone)
  for (const client of clients) await startPage(client)
  const note = await createNote(laptop, "Plan", line("one"), line("two"))
  await openOn(clients, note)
  await shows(phone, note, "one", "two")
  return { laptop, phone, note }
}

/**
 * Reads the database file through a connection of its own, as the server runs in another process.
 * The texts come sorted, and blocks whose text is null or empty are dropped, so expected lists
 * must be sorted too.
 */
const textsOnServer = () => {
  const db = new Database(server.database, { readonly: true })
  const sql = "SELECT content ->> '$[0].text' FROM blocks WHERE deleted_at IS NULL ORDER BY 1"
  const texts = db.prepare<[], string>(sql).pluck().all()
  db.close()
  return texts.filter(Boolean)
}

test.each([
  { what: "others have written more than was lost", lines: 8 },
  { what: "nobody has written since", lines: 0 },
])(
  "a server that is restored with a slow clock gets back what it has lost when $what",
  async ({ lines }) => {
    const { laptop, phone, note } = await openPlan()
    // A restart without a restore must not count as a loss.
    await server.restart()
    for (const client of clients) await client.goOnline()
    write(laptop, note, topBlocks(laptop, note)[0]!, "first")
    await shows(phone, note, "first", "two")
    const restore = await server.backUp()

    phone.goOffline()
    write(laptop, note, topBlocks(laptop, note)[1]!, "two or three")
    // The server must have the line before the restore, or there would be nothing for it to lose.
    await settle(laptop)
    laptop.goOffline()
    await restore(undefined, { clockBehindMs: dayMs })
    await phone.goOnline()
    const added = Array.from({ length: lines }, (_, index) => `line ${index}`)
    for (const text of added) {
      await createNote(phone, text, line(text))
      await settle(phone)
    }
    await laptop.goOnline()
    await settle(laptop)
    const expected = ["first", "two or three", ...added].sort()
    await expect.poll(textsOnServer, { timeout: 20_000 }).toEqual(expected)
    for (const client of clients) await shows(client, note, "first", "two or three")

    // New edits must count as later than the lost ones, although the server's clock is slow.
    write(phone, note, topBlocks(phone, note)[1]!, "two or four")
    await shows(laptop, note, "first", "two or four")
  },
  60_000,
)

test.each(["everybody is there", "somebody else writes first"])(
  "a server whose machine returns to a snapshot gets back what it has lost when %s",
  async how => {
    const { laptop, phone, note } = await openPlan()
    const returnTo = await server.backUp()

    // When the phone is away, only the laptop knows the lost changes, and the phone's six notes
    // reach the server before the laptop is back.
    const isAway = how !== "everybody is there"
    if (isAway) phone.goOffline()
    write(laptop, note, topBlocks(laptop, note)[1]!, "two or three")
    await createNote(laptop, "Later", line("later"))
    await settle(laptop)
    if (!isAway) await shows(phone, note, "one", "two or three")
    if (isAway) laptop.goOffline()
    await returnTo(undefined, { keepsMemory: true })
    if (isAway) {
      await phone.goOnline()
      for (const text of ["a", "b", "c", "d", "e", "f"]) {
        await createNote(phone, text, line(text))
        await settle(phone)
      }
      await laptop.goOnline()
    }
    const added = isAway ? ["a", "b", "c", "d", "e", "f"] : []
    // Already in the order in which `textsOnServer` sorts: the single letters, then "later", "one"
    // and "two or three".
    const expected = [...added, "later", "one", "two or three"]
    await expect.poll(textsOnServer, { timeout: 20_000 }).toEqual(expected)
    for (const client of clients) await shows(client, note, "one", "two or three")
    write(phone, note, topBlocks(phone, note)[1]!, "two or four")
    await shows(laptop, note, "one", "two or four")
  },
  60_000,
)
