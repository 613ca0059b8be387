/*
 * Checks where the caret goes when text is written into a note whose first line, a divider, is
 * selected and holds no text. Editing must go on at the end of the line right below it, and the
 * selection must be gone.
 */
import { expect, test, vi } from "vitest"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { outlineStore, setPane, setSelection, setTree } from "#model/store/outlineStore.ts"
import { writeTypedText } from "./typedText.ts"

vi.mock("#data/notes/bodyLoading.ts", () => ({ loadPart: async () => {} }))

test("one goes on writing below a first line that takes no caret", async () => {
  const specs = [{ kind: "divider", content: [] }, { content: textToContent("old") }]
  setTree("note", treeFromSpecs(specs, 0))
  setPane("main", { objectId: "note", scope: null })
  // Reads the store anew on each call, so the index in the expectation counts the lines as they
  // are after the writing.
  const lines = () => childrenOf(outlineStore.getState().trees.get("note")!, null)
  const [divider] = lines()
  setSelection({ anchor: divider!, head: divider! }, "main")
  await writeTypedText("note", "new")
  const { editing, selection } = outlineStore.getState()
  expect([editing, selection]).toEqual([{ pane: "main", id: lines()[1], caret: "end" }, null])
})
