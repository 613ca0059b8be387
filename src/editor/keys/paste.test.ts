// @vitest-environment happy-dom
import { expect, test, vi } from "vitest"
import { outlineStore, undo } from "#model/store/outlineStore.ts"
import { FakeEditor } from "./fakeEditor.ts"
import { paste } from "./paste.ts"

test("what is pasted before the formats have loaded is text at once, and read when they have", {
  timeout: 60_000,
}, async () => {
  const editor = new FakeEditor("a«x»b")
  outlineStore.subscribe(() => editor.mount())
  const clipboard = new DataTransfer()
  clipboard.setData("text/plain", "1\nsee e.com")
  expect(paste(editor.id, editor.view, clipboard)).toBe(true)
  expect(editor.draw()).toBe("a1⏎see e.com|b")
  await vi.waitFor(() => expect(editor.draw()).toBe("a1\nsee [e.com](http://e.com)|b"), 50_000)
  undo()
  expect(editor.draw().replace("|", "")).toBe("axb")
})
