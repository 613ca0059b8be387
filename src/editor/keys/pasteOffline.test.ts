// @vitest-environment happy-dom
import { expect, test, vi } from "vitest"
import { registerFileImporters } from "#data/assets/importFiles.ts"
import { textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { upsertObject } from "#model/store/outlineStore.ts"
import { FakeEditor } from "../../../harness/fakeEditor.ts"
import { paste } from "./paste.ts"

// Vitest moves this call above the imports. The factory throws once the module is asked for, so
// the import of paste.ts only works because that one loads it later.
vi.mock("./pasteIntoBlock.ts", () => {
  throw new Error("no network")
})

test("a file that is pasted when the network has gone before the formats came isn't lost", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {})
  registerFileImporters({
    excalidraw: async file => ({ kind: "diagram", content: textToContent(await file.text()) }),
  })
  const editor = new FakeEditor("a|")
  upsertObject(newObjectRecord("Note", classIds.concept, {}, "note"))
  const clipboard = new DataTransfer()
  clipboard.items.add(new File(["a drawing"], "one.excalidraw"))
  // The paste counts as taken at once, though the file is read later.
  expect(paste(editor.id, editor.view, clipboard)).toBe(true)
  // The number is the longest wait in milliseconds; waitFor ends as soon as the check passes.
  await vi.waitFor(() => expect(editor.draw()).toContain("a drawing"), 50_000)
})

test("what is typed while the formats load stands behind the paste", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {})
  const editor = new FakeEditor("a|z")
  const clipboard = new DataTransfer()
  clipboard.setData("text/plain", "pasted")
  paste(editor.id, editor.view, clipboard)
  // Typed before the first paste has arrived. That paste must keep the place it was asked for,
  // between "a" and " on ", while the second goes behind " on ", where the caret is by then.
  editor.view.dispatch(editor.view.state.tr.insertText(" on "))
  paste(editor.id, editor.view, clipboard)
  await vi.waitFor(() => expect(editor.draw()).toBe("apasted on pasted|z"), 50_000)
})
