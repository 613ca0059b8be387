/** Converts between the editor's document and the content of blocks. */
import { Fragment, type Mark, type Node } from "prosemirror-model"
import type { EditorState } from "prosemirror-state"
import { objectCharacter, sliceContent } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { contentToEditorDoc, editorDocToContent } from "../content/schema.ts"

/** The positions at which the text begins and ends. */
export const textStart = 1
export const textEnd = (doc: Node): number => doc.content.size - 1

export const holdsCode = ({ doc }: Pick<EditorState, "doc">): boolean =>
  doc.firstChild?.type.name === "codeBlock"

export const contentBetween = ({ doc }: EditorState, from: number, to: number): InlineContent =>
  sliceContent(editorDocToContent(doc.toJSON()), from - textStart, to - textStart)

/** The text in which the offsets of the store count. */
export const plainText = (doc: Node): string =>
  doc.textBetween(0, doc.content.size, null, ({ type }) =>
    type.name === "hardBreak" ? "\n" : objectCharacter,
  )

/** The text before the caret. Links and line breaks are one character, so that indexes match positions. */
export const textBefore = ({ doc, selection }: EditorState): string =>
  doc.textBetween(textStart, selection.from, null, objectCharacter)

export const contentFragment = ({ schema }: EditorState, content: InlineContent): Fragment =>
  Fragment.from(
    (contentToEditorDoc(content).content[0].content ?? []).map(node => schema.nodeFromJSON(node)),
  )

/** The marks that the next typed character gets. */
export const marksAtCaret = ({ storedMarks, selection }: EditorState): readonly Mark[] =>
  storedMarks ?? selection.$from.marks()
