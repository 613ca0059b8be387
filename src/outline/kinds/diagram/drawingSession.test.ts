/*
 * Runs drawing sessions against the real outline store, with drafts and assets as files in a
 * temporary directory. A crash is imitated by leaving a session without finish and starting
 * another for the same block, which then finds the draft on disk. The setup gives each test a
 * fresh directory, store and note, and `open` replaces the note's tree when a test needs other
 * props or children.
 */
import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { readAsset, storeAsset } from "#data/assets/assetFiles.ts"
import { setDirectoryOpener } from "#data/assets/fileDirectories.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { initialOutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setPane, setTree, upsertObject } from "#model/store/outlineStore.ts"
import { openNodeDirectory } from "../../../../harness/nodeFiles.ts"
import { MemoryStorage } from "../../../../harness/pageGlobals.ts"
import { startDrawing } from "./drawingSession.ts"

let device: string

const block = () => outlineStore.getState().trees.get("note")!.blocks.get("drawing")

beforeEach(async () => {
  device = await mkdtemp(join(tmpdir(), "morvi-drawings-"))
  setDirectoryOpener(name => openNodeDirectory(device, name))
  vi.stubGlobal("localStorage", new MemoryStorage())
  // startDrawing reads the search part to name the directory of drafts, so it must exist outside a
  // browser too.
  vi.stubGlobal("location", { search: "" })
  outlineStore.setState(initialOutlineState)
  upsertObject(newObjectRecord("Note", "RootNote", {}, "note"))
  // `open` is a constant declared further down; this works because the callback runs after the
  // whole module was evaluated.
  open()
  setPane("main", { objectId: "note", scope: null })
})

afterEach(async () => {
  vi.unstubAllGlobals()
  await rm(device, { recursive: true })
})

const open = (props = {}, children: { content: [] }[] = []) =>
  setTree(
    "note",
    treeFromSpecs([{ id: "drawing", kind: "diagram", content: [], props, children }], 0),
  )

const start = () => startDrawing({ objectId: "note", part: "notes", blockId: "drawing" })
const scene = (...ids: string[]) => ({
  elements: ids.map(id => ({ id, type: "rectangle", version: 1 })),
  background: "#ffffff",
  files: {},
})
const preview = async () => '<svg width="40" height="30"></svg>'

test("what was drawn before a crash is there again, until it is saved", async () => {
  const crashed = await start()
  crashed.change(scene("a"))
  // True means that a write was pending. It isn't awaited, yet the next session reads the finished
  // draft, as work on drafts is done one after another.
  expect(crashed.keep()).toBe(true)

  const resumed = await start()
  expect(resumed.notice()).toEqual({ kind: "resumed" })
  expect(resumed.start.elements).toEqual(scene("a").elements)
  expect(await resumed.finish(preview)).toBe("done")
  expect(block()?.props).toMatchObject({ width: 40, height: 30 })
  expect((await start()).notice()).toBeNull()
})

test("a draft of another version stays when nothing is done with it", async () => {
  const crashed = await start()
  crashed.change(scene("a"))
  crashed.keep()
  const assetId = await storeAsset(new Blob([JSON.stringify(scene("b"))]))
  // The draft of `a` has null as its base, while the block now names a stored scene, so the next
  // session must report another version.
  open({ assetId })

  const later = await start()
  expect(later.start.elements).toEqual(scene("b").elements)
  later.change(scene("b", "c"))
  // Back to the stored state: the pending write then puts the old draft back instead of storing
  // `b`.
  later.change(scene("b"))
  later.keep()
  await later.finish(preview)
  const again = await start()
  expect(again.notice()?.kind).toBe("other")
  expect(again.useDraft()?.elements).toEqual(scene("a").elements)
})

test("a picture that can't be read now still belongs to the drawing", async () => {
  // The scene names this picture, but no asset with its id was stored.
  const picture = "a".repeat(64)
  const image = { id: "i", type: "image", version: 1, fileId: picture }
  const files = { [picture]: { mimeType: "image/gif" } }
  open({ assetId: await storeAsset(new Blob([JSON.stringify({ elements: [image], files })])) })

  const session = await start()
  session.change({ ...scene("a"), elements: [image, ...scene("a").elements] })
  await session.finish(preview)
  const { assetId, fileIds } = block()!.props!
  expect(fileIds).toEqual([picture])
  expect(JSON.parse(await (await readAsset(String(assetId))).text()).files).toEqual(files)
})

test("a drawing that was never begun goes, unless something stands under it", async () => {
  await (await start()).finish(preview)
  expect(block()).toBeUndefined()
  // With a child the block must stay: finish deletes an empty drawing only if nothing stands under
  // it and it has no content.
  open({}, [{ content: [] }])
  await (await start()).finish(preview)
  expect(block()).toBeDefined()
})

test("a failed save leaves the drawing as a draft", async () => {
  const session = await start()
  session.change(scene("a"))
  // finish writes the draft before it saves, so the rejected preview leaves that draft in place
  // and the block's props as they were.
  await expect(session.finish(() => Promise.reject(new Error("no room")))).rejects.toThrow()
  expect((await start()).notice()).toEqual({ kind: "resumed" })
})
