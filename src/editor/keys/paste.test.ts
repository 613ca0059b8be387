// @vitest-environment happy-dom
import { expect, test, vi } from "vitest"
import { FakeEditor } from "./fakeEditor.ts"
import { paste } from "./paste.ts"

test("what is pasted before the formats have loaded goes in as soon as they have", async () => {
  const editor = new FakeEditor("a|b")
  const clipboard = new DataTransfer()
  clipboard.setData("text/plain", "see e.com")
  expect(paste(editor.id, editor.view, clipboard)).toBe(true)
  expect(editor.draw()).toBe("a|b")
  await vi.waitFor(() => expect(editor.draw()).toBe("asee [e.com](http://e.com)|b"), 10_000)
})
