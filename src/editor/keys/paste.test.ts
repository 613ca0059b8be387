// @vitest-environment happy-dom
import { expect, test, vi } from "vitest"
import { outlineStore } from "#model/store/outlineStore.ts"
import { FakeEditor } from "../../../harness/fakeEditor.ts"
import { paste } from "./paste.ts"

// Nothing has loaded the paste code yet, so `paste` returns true at once and the text arrives
// later, in place of the selected "x".
test("what is pasted before its formats have loaded waits for them", async () => {
  const editor = new FakeEditor("a«x»b")
  outlineStore.subscribe(() => editor.mount())
  const clipboard = new DataTransfer()
  clipboard.setData("text/plain", "1\nsee e.com")
  expect(paste(editor.id, editor.view, clipboard)).toBe(true)
  // Loading may be slow, hence the long timeout.
  await vi.waitFor(() => expect(editor.draw()).toBe("a1\nsee [e.com](http://e.com)|b"), 50_000)
})
