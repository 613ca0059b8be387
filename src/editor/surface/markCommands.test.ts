/*
 * Runs the colour and link commands on small documents and checks which nodes end up with which
 * marks. Commands are called with a state and a `dispatch` that replaces the local `state`, so
 * later steps build on earlier ones. The document is read back as content and reduced to mark
 * names or addresses.
 */
import { EditorState, TextSelection, type Transaction } from "prosemirror-state"
import { expect, test } from "vitest"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { contentToEditorDoc, editorDocToContent, editorSchema } from "../content/schema.ts"
import { plainChips, selectedLink, setLink, setTextColor } from "./markCommands.ts"

test("a text colour leaves out code and links to objects", () => {
  const content: InlineContent = [
    { type: "text", text: "abc" },
    { type: "text", text: "code", marks: [{ type: "code" }] },
    { type: "wikiLink", attrs: { id: "foo" } },
  ]
  const doc = editorSchema.nodeFromJSON(contentToEditorDoc(content))
  // Text starts at position 1, so 2 lies behind the "a". The colour therefore splits "abc" into
  // "a" and "bc", which gives four entries below instead of three.
  const selection = TextSelection.create(doc, 2, doc.content.size - 1)
  let state = EditorState.create({ doc, selection, plugins: [plainChips] })
  const dispatch = (change: Transaction) => {
    state = state.apply(change)
  }
  expect(setTextColor("mauve")(state, dispatch)).toBe(false)
  expect(setTextColor("red")(state, dispatch)).toBe(true)
  const drawn = () =>
    editorDocToContent(state.doc.toJSON()).map(({ marks = [] }) => marks.map(({ type }) => type))
  expect(drawn()).toEqual([[], ["textColor"], ["code"], []])
  // Pasted text can have a coloured link.
  const red = editorSchema.mark("textColor", { color: "red" })
  // Adds the mark without the command, which would skip code. Now "abc" is one red text again and
  // the code is coloured too, but `plainChips` takes the colour off the wiki link within the same
  // `apply`.
  dispatch(state.tr.addMark(1, state.doc.content.size - 1, red))
  expect(drawn()).toEqual([["textColor"], ["code", "textColor"], []])
})

test("the address of a link is changed as a whole, whatever of its text is selected", () => {
  const link = { type: "link", attrs: { href: "https://a.org" } } as const
  const content: InlineContent = [
    { type: "text", text: "see " },
    { type: "text", text: "the ", marks: [link] },
    { type: "text", text: "docs", marks: [link, { type: "bold" }] },
    { type: "wikiLink", attrs: { id: "foo" } },
  ]
  const doc = editorSchema.nodeFromJSON(contentToEditorDoc(content))
  // Selects "oc" in "docs". The link covers 5 to 9 and 9 to 13 as two texts, which `setLink` joins
  // to 5 to 13 before it changes the address.
  let state = EditorState.create({ doc, selection: TextSelection.create(doc, 10, 12) })
  const dispatch = (change: Transaction) => {
    state = state.apply(change)
  }
  const linked = () =>
    editorDocToContent(state.doc.toJSON()).map(({ marks = [] }) =>
      marks.flatMap(mark => (mark.type === "link" ? mark.attrs.href : [])),
    )
  expect(selectedLink(state)).toBe("https://a.org")
  setLink("https://b.org")(state, dispatch)
  expect(linked()).toEqual([[], ["https://b.org"], ["https://b.org"], []])
  setLink("")(state, dispatch)
  expect(linked().flat()).toEqual([])
  // A link to a note can't get another address.
  dispatch(state.tr.setSelection(TextSelection.create(state.doc, 1, state.doc.content.size - 1)))
  setLink("https://c.org")(state, dispatch)
  expect(linked().at(-1)).toEqual([])
})
