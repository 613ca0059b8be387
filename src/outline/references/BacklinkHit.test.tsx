// @vitest-environment happy-dom
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import type { Block } from "#model/blocks/block.ts"
import { BacklinkHit } from "./BacklinkHit.tsx"

// No tree is put into the store, so the line can only come from the block passed in the hit.
test("a reference has its line before the note around it is read", async () => {
  const page = document.createElement("div")
  const block: Block = {
    id: "line",
    parentId: null,
    sortKey: "a",
    collapsed: false,
    content: [{ type: "text", text: "Met on Sunday" }],
    createdAt: 0,
    lastUpdated: 0,
  }
  createRoot(page).render(
    <BacklinkHit
      first
      pane="ref:main:line"
      hit={{ block, objectId: "note", part: "notes", path: [] }}
      labels={{ expand: "", collapse: "" }}
    />,
  )
  // React renders asynchronously here, hence the wait. The exact match also proves that the empty
  // path and labels add no text.
  await vi.waitFor(() => expect(page.textContent).toBe("Met on Sunday"), 20_000)
})
