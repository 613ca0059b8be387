import { EditorState, TextSelection } from "prosemirror-state"
import { expect, test } from "vitest"
import { textToContent } from "#model/content/contentText.ts"
import { contentToEditorDoc, editorSchema } from "../content/schema.ts"
import { selectionIn } from "./caret.ts"

/** The selected letters are in brackets. */
const read = (marked: string) => {
  const text = marked.replace(/[[\]]/g, "")
  const doc = editorSchema.nodeFromJSON(contentToEditorDoc(textToContent(text)))
  return { doc, from: marked.indexOf("[") + 1, to: marked.indexOf("]") }
}

test.each([
  ["We go[]", "We go home[]"],
  ["[]We go", "Now []We go"],
  ["We [go] home", "We [go] home at six"],
  ["We go [home]", "We go [home] at six"],
  ["[We go home]", "Now [We go home]"],
  ["[We go]", "[We all go]"],
  ["We [go] home", "We [go]ing home"],
  ["We [all go] home", "We [] home"],
])("%s becomes %s when the text is changed elsewhere", (marked, expected) => {
  const [before, after] = [read(marked), read(expected)]
  for (const isBackward of [false, true]) {
    const [anchor, head] = isBackward ? [before.to, before.from] : [before.from, before.to]
    const selection = TextSelection.create(before.doc, anchor, head)
    const followed = selectionIn(after.doc, EditorState.create({ doc: before.doc, selection }))
    expect([followed.from, followed.to]).toEqual([after.from, after.to])
    expect(followed.anchor > followed.head).toBe(isBackward && !followed.empty)
  }
})

test("a line that becomes code, or code that becomes a line, leaves the caret between its letters", () => {
  const docOf = (kind?: string) =>
    editorSchema.nodeFromJSON(contentToEditorDoc(textToContent("go on"), kind, { lang: "js" }))
  for (const [before, after] of [
    [docOf(), docOf("code")],
    [docOf("code"), docOf()],
  ] as const) {
    const selection = TextSelection.create(before, 3)
    expect(selectionIn(after, EditorState.create({ doc: before, selection })).from).toBe(3)
  }
})
