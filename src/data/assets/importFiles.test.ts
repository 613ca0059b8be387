/*
 * Imports files into a one-line note in the real outline store and checks the blocks, the reported
 * error and the list of pending uploads. Stored files go to a temporary directory, and picture
 * decoding is stubbed. A test takes a target for the block "line", may change the store as a user
 * would meanwhile, then awaits importFiles and reads the tree back. The target has to be taken
 * while the main pane shows the note, since it records what the pane shows at that moment.
 */
import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { documentOrder } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { initialOutlineState } from "#model/store/outlineState.ts"
import {
  dispatch,
  outlineStore,
  setEditing,
  setPane,
  setTree,
  upsertObject,
} from "#model/store/outlineStore.ts"
import { openNodeDirectory } from "../../../harness/nodeFiles.ts"
import { MemoryStorage } from "../../../harness/pageGlobals.ts"
import { setDirectoryOpener } from "./fileDirectories.ts"
import { type InsertTarget, importFiles, mediaInsertStore, mediaTarget } from "./importFiles.ts"
import { pendingAssets, unlistAssets } from "./uploadList.ts"

const { getState, setState } = outlineStore

let device: string

beforeEach(async () => {
  device = await mkdtemp(join(tmpdir(), "morvi-files-"))
  setDirectoryOpener(name => openNodeDirectory(device, name))
  vi.stubGlobal("localStorage", new MemoryStorage())
  // The importer needs just width, height and close from a decoded picture, so any file whose
  // first bytes pass as an image counts as undamaged here.
  vi.stubGlobal("createImageBitmap", async () => ({ width: 4, height: 3, close: () => {} }))
  setState(initialOutlineState)
  mediaInsertStore.setState({ error: null })
  upsertObject(newObjectRecord("Note", "RootNote", {}, "note"))
  setTree("note", treeFromSpecs([{ id: "line", content: [{ type: "text", text: "x" }] }], 0))
  setPane("main", { objectId: "note", scope: null })
})

afterEach(async () => {
  // Tests count the pending assets, so entries left by one would be counted in the next. They are
  // removed while the stubs and the directory still exist.
  await unlistAssets(pendingAssets().map(({ id }) => id))
  vi.unstubAllGlobals()
  await rm(device, { recursive: true })
})

const gif = [...new TextEncoder().encode("GIF89a")]

/**
 * The own property "size" hides the getter of File, so a row can claim 100 MB while holding one
 * byte. Without a given size the byte count stands, and an empty array makes an empty file.
 */
const file = (name: string, type = "", bytes: readonly number[] = [1], size = bytes.length) =>
  Object.defineProperty(new File([new Uint8Array(bytes)], name, { type }), "size", { value: size })

const target = () => mediaTarget("line") as InsertTarget

/**
 * Plain lines have no kind, so the filter leaves the imported blocks, in document order.
 */
const inserted = () => {
  const tree = getState().trees.get("note")!
  return documentOrder(tree)
    .map(id => tree.blocks.get(id)!)
    .filter(({ kind }) => kind)
}

const code = () => (mediaInsertStore.getState().error as { code: string } | null)?.code ?? null

const megabyte = 1024 * 1024

// The columns after the name are the file, imagesOnly, the first block as "kind mime", and the
// error code. An image takes its mime from its bytes, other files from their declared type. Both
// limits are inclusive: 20 * 1048576 = 20971520 bytes pass as a GIF, and one byte more fails,
// though it is far below the 100 MB for other files.
test.each<[string, File, boolean, string | null, string | null]>([
  ["a GIF that is named PNG", file("a.png", "image/png", gif), true, "image image/gif", null],
  ["a text that is named PNG", file("a.png", "image/png"), true, null, "errors.imageFormat"],
  ["the same text as any file", file("a.png", "image/png"), false, "file image/png", null],
  ["a sound", file("a.mp3", "audio/mpeg"), false, "audio audio/mpeg", null],
  ["no known type", file("a.xyz"), false, "file application/octet-stream", null],
  ["nothing", file("a.txt", "text/plain", []), false, null, "errors.emptyFile"],
  ["20 MB", file("a.gif", "", gif, 20 * megabyte), false, "image image/gif", null],
  ["more", file("a.gif", "", gif, 20 * megabyte + 1), false, null, "errors.imageTooLarge"],
  ["100 MB", file("a", "", [1], 100 * megabyte), false, "file application/octet-stream", null],
  ["more", file("a", "", [1], 100 * megabyte + 1), false, null, "errors.fileTooLarge"],
])("importing %s", async (_, given, imagesOnly, block, error) => {
  await importFiles([given], target(), { imagesOnly })
  const [first] = inserted()
  expect(first ? `${first.kind} ${first.props?.mime}` : null).toBe(block)
  expect(code()).toBe(error)
  // Size and format are checked before a file is stored, so a refused one leaves nothing to
  // upload.
  expect(pendingAssets()).toHaveLength(block ? 1 : 0)
})

test("batches come in the order given, and one bad file doesn't keep the others out", async () => {
  // Neither call is awaited yet: importFiles raises the pending count at once, before its turn in
  // the queue, which is why the count is 2 below.
  const first = importFiles([file("1"), file("bad", "", []), file("2", "", [2])], target())
  const second = importFiles([file("3", "", [3])], { ...target(), place: "before" })
  expect(mediaInsertStore.getState().pending).toBe(2)
  await Promise.all([first, second])
  expect(mediaInsertStore.getState().pending).toBe(0)
  // "1" and "2" go below the line and "3" above it, so the second batch comes first in the
  // document although it ran last.
  expect(inserted().map(({ props }) => props?.name)).toEqual(["3", "1", "2"])
  // The second batch succeeds but doesn't clear the error of the first.
  expect(code()).toBe("errors.emptyFile")
})

test.each<[string, () => void, string | null]>([
  ["in a note that was left", () => setPane("main", { objectId: "other", scope: null }), null],
  ["while a merge runs", () => setState({ mergeBusy: true }), "merge.busy"],
  ["where the block is gone", () => setTree("note", treeFromSpecs([], 0)), "errors.insertTarget"],
])("files arrive %s", async (_, change, error) => {
  // Taken before the change, so the target still names the note and the line as they were when the
  // user chose the place.
  const place = target()
  change()
  await importFiles([file("a")], place)
  expect(inserted()).toHaveLength(error ? 0 : 1)
  expect(code()).toBe(error)
})

// With "x" to "xy" the block has changed and isn't empty, so the caret stays there. An untouched
// "x" counts as waiting, and the caret moves to a new line behind the picture. If an empty line
// has become "y", the picture goes above it, so that the user writes on below.
test.each([
  ["x", "xy", ["line", "image"], "line"],
  ["x", "x", ["line", "image", "new line"], "new line"],
  ["", "", ["image", "line"], "line"],
  ["", "y", ["image", "line"], "line"],
])("%j has become %j when its picture comes: %j, with the caret in the %s", async (...row) => {
  const [before, after, order, place] = row
  setTree("note", treeFromSpecs([{ id: "line", content: textToContent(before) }], 0))
  setEditing({ id: "line", caret: "end" })
  // Decoding happens after importFiles has remembered the block and before it inserts, so an edit
  // made here is like typing while the file is read. Rows with unchanged text dispatch nothing,
  // which keeps the block identical to the remembered one.
  vi.stubGlobal("createImageBitmap", async () => {
    if (after !== before) {
      dispatch({ type: "setContent", id: "line", content: textToContent(after) })
    }
    return { width: 4, height: 3, close: () => {} }
  })
  await importFiles([file("a.gif", "", gif)], target())
  const { trees, editing, selection } = getState()
  const tree = trees.get("note")!
  const nameOf = (id: string) => tree.blocks.get(id)!.kind ?? (id === "line" ? id : "new line")
  expect(documentOrder(tree).map(nameOf)).toEqual(order)
  expect([nameOf(editing!.id), selection]).toEqual([place, null])
})

test("a picture that is pasted into a cell goes below the table, and the caret stays in the cell", async () => {
  const props = { cells: [["", ""]] }
  setTree("note", treeFromSpecs([{ id: "line", kind: "table", content: [], props }], 0))
  // A caret in a cell counts as being elsewhere even though the table is unchanged, so the picture
  // is inserted without moving the focus.
  setEditing({ id: "line", cell: [0, 1], caret: "end" })
  await importFiles([file("a.gif", "", gif)], target())
  const { trees, editing, selection } = getState()
  const tree = trees.get("note")!
  expect(documentOrder(tree).map(id => tree.blocks.get(id)!.kind)).toEqual(["table", "image"])
  expect([editing, selection]).toMatchObject([{ id: "line", cell: [0, 1] }, null])
})
