/** Devices and a server that is restored from a backup, for the tests that import this file. */
import { createHash } from "node:crypto"
import { afterEach, beforeEach, expect } from "vitest"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { json } from "../server/http/reply.ts"
import { folderOf, type ImportFile } from "./importPackages.ts"
import { createNote, line, openOn, settle, shows, stateOf, topBlocks } from "./openNotes.ts"
import {
  claimHighNumbers,
  createAccount,
  openClient,
  type TestAccount,
  type TestClient,
} from "./testClient.ts"
import { startPage } from "./testDevices.ts"
import { startTestServer, type TestServer } from "./testServer.ts"
import { waitUntil } from "./waitUntil.ts"

/**
 * Replaced before each test. Importing files see the current value, but must read it inside a
 * test, since nothing is assigned while the modules load.
 */
export let server: TestServer
export const clients: TestClient[] = []

/**
 * Adds the device to `clients`, which is how it gets closed after the test. A client opened in
 * another way must be closed by the test itself.
 */
export const openDevice = async (account: TestAccount) => {
  const client = await openClient(server, account)
  clients.push(client)
  client.data.startAssetUploads(client.data.readLocalAsset)
  return client
}

export const openBoth = async () => {
  const account = await createAccount(server, "Ada")
  const [laptop, phone] = [await openDevice(account), await openDevice(account)]
  for (const client of [laptop, phone]) await startPage(client)
  return { laptop, phone }
}

/** Creates a note that is open on both devices. */
export const sharePlan = async (laptop: TestClient, phone: TestClient, ...lines: string[]) => {
  // The note is made on the laptop, so waiting until the phone shows its lines proves that they
  // went through the server.
  const note = await createNote(laptop, "Plan", ...lines.map(text => line(text)))
  await openOn([laptop, phone], note)
  await shows(phone, note, ...lines)
  return note
}

/** While `areTaken` is false, the server answers no uploads. */
export const uploads = { areTaken: true }

// The switch is shared by all tests of a file, so it is reset here in case a test ended while it
// was off.
beforeEach(async () => {
  uploads.areTaken = true
  server = await startTestServer({
    // Only uploads get the 503. Other requests pass, so a device can still download while its own
    // changes wait. The switch is read at each request and can be turned in the middle of a test.
    intercept: async ({ url }, next) =>
      url === "/api/sync/upload" && !uploads.areTaken ? json({}, 503) : next(),
  })
  await claimHighNumbers(server)
})
afterEach(async () => {
  // `splice(0)` empties the shared list while handing over its devices, so the next test starts
  // with none. They are closed before the server that they talk to.
  await Promise.all(clients.splice(0).map(client => client.close()))
  await server.close()
})

/**
 * Writes straight into the device's database, in one transaction. The id of the only line is
 * derived from that of the note, `note1-line` for `note1`, and `change` relies on this.
 */
export const insertNote = async ({ data }: TestClient, id: string) => {
  const spaceId = data.currentSpaceId()
  await data.syncDatabase.writeTransaction(async tx => {
    await tx.execute(
      `INSERT INTO objects (id, space_id, title, class_id, properties, version)
      VALUES (?, ?, ?, 'RootNote', '{}', 0)`,
      [id, spaceId, `Title of ${id}`],
    )
    await tx.execute(
      `INSERT INTO blocks (id, space_id, object_id, sort_key, part, kind, content, version)
      VALUES (?, ?, ?, 'a0', 'notes', 'text', '[{"type":"text","text":"first"}]', 0)`,
      [`${id}-line`, spaceId, id],
    )
  })
}

/**
 * Gives the title and the line the same text, so one value shows whether both arrived. Works for
 * notes from `insertNote`, whose line it finds by id.
 */
export const change = (client: TestClient, id: string, text: string) =>
  client.data.syncDatabase.writeTransaction(async tx => {
    await tx.execute("UPDATE objects SET title = ? WHERE id = ?", [text, id])
    const content = JSON.stringify([{ type: "text", text }])
    await tx.execute("UPDATE blocks SET content = ? WHERE id = ?", [content, `${id}-line`])
  })

/**
 * Finds only ids that start with `note`, so other notes of the account stay out of the comparison.
 * A note without a line gives no row.
 */
export const select = `SELECT o.id, o.title, b.content ->> '$[0].text' AS line
  FROM objects o JOIN blocks b ON b.object_id = o.id WHERE o.id LIKE 'note%' ORDER BY o.id`

/**
 * Waits until the device has these rows. The limit is long, since a device pauses before it
 * downloads everything again.
 */
export const holds = (client: TestClient, expected: object[]) =>
  expect
    .poll(() => client.data.syncDatabase.getAll(select), { timeout: 30_000, interval: 50 })
    .toEqual(expected)

/** Two devices and the backup have the note. */
export const backUpSharedNote = async () => {
  const account = await createAccount(server, "Ada")
  const [laptop, phone] = [await openDevice(account), await openDevice(account)]
  // Both devices ask for the body of the note before it exists, so the phone receives the line as
  // soon as there is one.
  for (const { data } of [laptop, phone]) {
    await data.syncDatabase.syncStream("object_body", { object_id: "note1" }).subscribe()
  }
  await insertNote(laptop, "note1")
  // The phone can have the row only by way of the server, so the backup that follows is sure to
  // contain it.
  await holds(phone, [{ id: "note1", title: "Title of note1", line: "first" }])
  return { laptop, phone, restore: await server.backUp() }
}

/**
 * Merges by hand: the lines move to the other note, and a redirect takes the id of the deleted
 * one. One transaction keeps lines from being seen without their note.
 */
export const mergeRows = ({ data }: TestClient, from: string, into: string) =>
  data.syncDatabase.writeTransaction(async tx => {
    await tx.execute("DELETE FROM objects WHERE id = ?", [from])
    await tx.execute("UPDATE blocks SET object_id = ? WHERE object_id = ?", [into, from])
    await tx.execute("INSERT INTO object_redirects (id, space_id, target_id) VALUES (?, ?, ?)", [
      from,
      data.currentSpaceId(),
      into,
    ])
  })

/**
 * Reads the server's own database, without deleted lines. `pluck` gives bare texts instead of row
 * objects.
 */
export const linesOnServer = (note: string) =>
  server
    .store!.db.prepare<[string], string>(
      `SELECT content ->> '$[0].text' FROM blocks WHERE object_id = ? AND deleted_at IS NULL
      ORDER BY sort_key`,
    )
    .pluck()
    .all(note)

/** Makes the device drop the text of these notes. */
export const letGoOf = async ({ data }: TestClient, ...notes: readonly string[]) => {
  // Opens the home note first, so that another note is open when the texts are to go. The target
  // of 0 stays in force for this device afterwards.
  await data.openNote(data.homeObjectId())
  Object.assign(data.bodyLimits, { target: 0 })
  data.evictBodies()
  const sql = `SELECT 1 FROM blocks WHERE object_id IN (SELECT value FROM json_each(?))`
  const rows = () => data.syncDatabase.getAll(sql, [JSON.stringify(notes)])
  await waitUntil(async () => (await rows()).length === 0, "the text to leave")
}

/** Cuts the first line of a note with its children, and pastes it at the end of another note. */
export const carry = async (client: TestClient, from: string, to: string, isCopy = false) => {
  const [id = ""] = topBlocks(client, from)
  // The copy has to be taken before the deletion, while the tree still has the lines.
  const blocks = specsFromTree(stateOf(client).trees.get(from)!, [id], !isCopy)
  client.data.dispatch({ type: "delete", ids: [id] }, undefined, { objectId: from })
  await settle(client)
  // Looked up after the cut has settled. The note that receives the lines must have at least one
  // line already.
  const afterId = topBlocks(client, to).at(-1)!
  client.data.dispatch({ type: "insertAfter", afterId, blocks }, undefined, { objectId: to })
  await settle(client)
}

/**
 * Goes through the trash first and then deletes from there, as two steps in this order.
 */
export const deleteForGood = async (client: TestClient, note: string) => {
  await client.data.trashObject(note)
  await client.data.deleteForever([note])
  await settle(client)
}

export interface SharedNote {
  readonly laptop: TestClient
  readonly note: string
  readonly second: string
}

/** Waits until everything that was uploaded has come back from the server. */
export const hasAllBack = async (client: TestClient) => {
  // Polls until `local_uploaded` is empty and fails after 20 seconds if rows remain.
  await settle(client)
  const uploaded = () => client.data.syncDatabase.getAll("SELECT 1 FROM local_uploaded")
  await expect.poll(uploaded, { timeout: 20_000 }).toEqual([])
}

/** The texts of a note's earlier versions, newest first. */
export const versionsOf = async ({ data }: TestClient, note: string): Promise<string[]> => {
  // Leaves out the first history point and keeps the order of the others, since `Promise.all`
  // returns results in the order of its input.
  const [, ...earlier] = await data.loadHistoryPoints(note)
  const snapshots = await Promise.all(earlier.map(({ at }) => data.loadHistorySnapshot(note, at)))
  // Sorts a copy by plain comparison of the sort keys, not by the rules of a language. The lines
  // are joined by commas: `one` and `two` become `one,two`.
  return snapshots.map(({ blocks }) =>
    blocks
      .toSorted((a, b) => (a.sortKey < b.sortKey ? -1 : 1))
      .map(({ content }) => contentPlainText(content))
      .join(),
  )
}

export const picture = Buffer.from("GIF89a, as far as anybody looks")

export const tripWithPicture = async (): Promise<ImportFile> => {
  const content = await folderOf("obsidian", { "Trip.md": "![](a.gif)\n", "a.gif": picture })
  return { source: "obsidian", fileName: "v.zip", content }
}

export const readPicture = async ({ data }: TestClient) => {
  // The file is looked up by the SHA-256 of its bytes in hex, so this finds the picture only if
  // exactly these bytes were stored.
  const id = createHash("sha256").update(picture).digest("hex")
  // If reading the asset fails, the error is returned as text instead of thrown, so a test can
  // poll or compare the result either way.
  return data.readAsset(id).then(file => file.text(), String)
}
