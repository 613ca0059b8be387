/*
 * Packs the library of a device, unpacks the zip again and compares the notes, data lines and
 * files in it with what was stored. The first test fills a local database with plain SQL, so that
 * it can contain broken JSON. That database is put in place while the module loads, and packing
 * reads from it. The other two tests work with whole test devices, where notes are made and synced
 * as in the app. All of them read the package through `readTexts`.
 */
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Schema } from "@powersync/common"
import { afterAll, expect, test } from "vitest"
import { setDirectoryOpener } from "#data/assets/fileDirectories.ts"
import { metaStatements, schemaStatements } from "#data/schema/schemaStatements.ts"
import { setDatabaseFactory } from "#data/sync/syncDatabase.ts"
import { rawTableStatements } from "#exchange/syncedTables.ts"
import { loadZip } from "#shared/lib/zipLibrary.ts"
import { openLocalDatabase } from "../../harness/nodeDatabase.ts"
import { createNote, line, openOn, settle, stateOf, topBlocks } from "../../harness/openNotes.ts"
import { testDevices } from "../../harness/testDevices.ts"
import { waitUntil } from "../../harness/waitUntil.ts"
import { packDeviceLibrary } from "./deviceLibrary.ts"

const { openDevice, openDevices } = testDevices()

const folder = mkdtempSync(join(tmpdir(), "morvi-library-"))
/**
 * Raw tables aren't created by the schema, which is why the first test runs the schema statements
 * itself.
 */
const schema = new Schema([])
schema.withRawTables(rawTableStatements)
const { database } = openLocalDatabase({ schema, folder, name: "library.sqlite" })
setDatabaseFactory(() => database)
// The database is closed before its folder is deleted, since some systems refuse to remove a file
// that is still open.
afterAll(async () => {
  await database.close()
  rmSync(folder, { recursive: true })
})

/**
 * Keyed by the full path in the zip. Folder entries have no data to read and are skipped.
 */
const readTexts = async (file: Blob): Promise<ReadonlyMap<string, string>> => {
  const { BlobReader, TextWriter, ZipReader } = await loadZip()
  const texts = new Map<string, string>()
  for (const entry of await new ZipReader(new BlobReader(file)).getEntries()) {
    if (!entry.directory) texts.set(entry.filename, await entry.getData(new TextWriter()))
  }
  return texts
}

test("a damaged line keeps nothing else from being saved", async () => {
  for (const statement of [...metaStatements, ...schemaStatements]) {
    await database.execute(statement)
  }
  for (const id of ["sound", "damaged"]) {
    await database.execute("INSERT INTO objects (id, title, properties) VALUES (?, ?, '{}')", [
      id,
      id,
    ])
  }
  // The note `damaged` gets one sound line and one whose JSON breaks off, which shows whether a
  // bad line takes its neighbours with it.
  const insert =
    "INSERT INTO blocks (id, object_id, part, kind, content) VALUES (?, ?, 'notes', 'text', ?)"
  await database.execute(insert, ["a", "sound", '[{"type":"text","text":"one"}]'])
  await database.execute(insert, ["b", "damaged", '[{"type":"text","text":"two"}]'])
  await database.execute(insert, ["c", "damaged", '[{"text":"the words'])
  // `{` isn't valid JSON either. Packing replaces such a value with null, while the title in the
  // same row has to survive.
  await database.execute("UPDATE objects SET properties = '{' WHERE id = 'damaged'")
  // Packing must also get by without the file directory: if the files can't be listed, it goes on
  // with none.
  setDirectoryOpener(async () => {
    throw new DOMException("no files", "SecurityError")
  })

  const { file } = await packDeviceLibrary()
  const texts = await readTexts(file)
  expect(texts.get("notes/sound.md")).toContain("one")
  expect(texts.get("notes/damaged.md")).toContain("two")
  expect(texts.get("data/objects.jsonl")).toContain('"title":"damaged"')
  // The content can't be parsed, so it passes through `readStoredContent`, which has to keep its
  // words.
  expect(texts.get("data/blocks.jsonl")).toContain("the words")
})

test("a note counts as saved only when its whole text is on the device", async () => {
  const [laptop, phone] = await openDevices()
  const novel = await createNote(laptop, "Novel", line("chapter one"), line("chapter two"))
  const read = [
    await createNote(laptop, "Letter", line("Dear Eve")),
    await createNote(laptop, "Only a title"),
    await createNote(laptop, "Only another title"),
  ]
  await settle(laptop)
  for (const id of [phone.data.homeObjectId(), ...read]) await openOn([phone], id)
  // Must come before going offline: the phone should know that the note exists, but not have its
  // text.
  await waitUntil(() => stateOf(phone).objects.has(novel), "the note's title")
  phone.goOffline()
  await phone.data.openNote(novel)
  const [first] = topBlocks(phone, novel)
  const typed = { type: "insertAfter", afterId: first!, blocks: [line("chapter three")] } as const
  phone.data.dispatch(typed, undefined, { objectId: novel })
  await createNote(phone, "Never sent", line("offline"))
  // Packing reads the database and not the notes in memory, so the offline edits have to be
  // written first.
  await phone.data.flushSaves()

  const { file, notes, withoutText } = await phone.data.packDeviceLibrary()
  // The five are the home note, the three that were opened on the phone and the one made offline.
  // The novel is the one without its whole text.
  expect({ notes, withoutText }).toEqual({ notes: 5, withoutText: 1 })
  // A partial note is still written with the lines that are here. Only the count treats it as
  // missing.
  expect((await readTexts(file)).get("notes/Novel.md")).toContain("chapter three")
})

test("files are saved under names by which other programs know them", async () => {
  const device = await openDevice()
  const excalidraw = '{"type":"excalidraw"}'
  // The keys are the expected file endings, and the order of the values is the order in which the
  // ids are taken apart below.
  const contents = { pdf: "a contract", svg: "<svg/>", gif: "GIF89a of the sea", excalidraw }
  const store = (text: string) => device.data.storeAsset(new Blob([text]))
  const [pdf, svg, gif, drawing] = await Promise.all(Object.values(contents).map(store))
  await createNote(
    device,
    "Trip",
    { kind: "file", content: [], props: { assetId: pdf, name: "Contract.pdf" } },
    { kind: "diagram", content: [], props: { previewId: svg } },
    { kind: "image", content: [], props: { assetId: gif } },
    // A diagram that hasn't been opened since its import, and one whose preview is missing.
    { kind: "diagram", content: [], props: { assetId: drawing } },
    { kind: "diagram", content: [], props: { assetId: drawing, previewId: "0f".repeat(32) } },
  )
  const { file, withoutFiles } = await device.data.packDeviceLibrary()
  // Only the preview id made by `repeat` is lacking. It has 64 hex digits, as a SHA-256 has, but
  // no file was stored under it.
  expect(withoutFiles).toBe(1)
  const texts = await readTexts(file)
  for (const [ending, id] of Object.entries({ pdf, svg, gif, excalidraw: drawing })) {
    expect(texts.get("notes/Trip.md")).toContain(`](assets/${id}.${ending})`)
    // The cast only satisfies the compiler; at run time each ending finds its own text.
    expect(texts.get(`notes/assets/${id}.${ending}`)).toBe(contents[ending as "pdf"])
  }
})
