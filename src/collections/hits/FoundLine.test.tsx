// @vitest-environment happy-dom
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { FoundLine } from "./FoundLine.tsx"

// The selector names what has to be drawn: the table has one row of two cells, so a second cell
// beside the first must appear.
test.each([
  ["todo", {}, "[role=checkbox]"],
  ["table", { cells: [[[], []]] }, "td + td"],
])("a %s of a note that isn't on the device looks as it does there", async (kind, props, part) => {
  const page = document.createElement("div")
  const row = {
    id: "line",
    object_id: "note",
    part: "notes",
    text: "",
    content: "[]",
    kind,
    props: JSON.stringify(props),
  }
  createRoot(page).render(<FoundLine row={row} pane="search:line" />)
  // Rendering isn't finished when render returns, so the page is asked repeatedly.
  await vi.waitFor(() => expect(page.querySelector(part)).not.toBeNull(), 20_000)
})
