import { toggleMark as toggleMarkType } from "prosemirror-commands"
import type { Attrs } from "prosemirror-model"
import { type Command, type EditorState, Plugin } from "prosemirror-state"
import type { InlineMark } from "#model/content/inlineContent.ts"
import { isTextColor } from "../content/colors.ts"
import { contentSchema } from "../content/schema.ts"
import { holdsCode, marksAtCaret } from "./editorText.ts"

const { code, textColor } = contentSchema.marks

/** Takes the mark away when all of the selected text has it, else marks all of it. */
export const toggleMark = (name: InlineMark["type"], attributes?: Attrs): Command =>
  toggleMarkType(contentSchema.marks[name], attributes, { removeWhenPresent: false })

/** What is typed at the caret becomes inline code, or the block is one of code. */
export const isInCode = (state: EditorState): boolean =>
  holdsCode(state) || code.isInSet(marksAtCaret(state)) !== undefined

/** Inline code keeps its own colour. Refuses what isn't one of our colours. */
export const setTextColor =
  (color: string): Command =>
  (state, dispatch) => {
    if (!isTextColor(color)) return false
    if (!dispatch) return true
    const { from, to } = state.selection
    const change = state.tr
    state.doc.nodesBetween(from, to, (node, start) => {
      if (!node.isText || code.isInSet(node.marks)) return
      const end = Math.min(to, start + node.nodeSize)
      change.addMark(Math.max(from, start), end, textColor.create({ color }))
    })
    dispatch(change)
    return true
  }

/** Links to objects have the colour of their class. */
export const plainChips = new Plugin({
  appendTransaction: (transactions, _before, { doc, tr }) => {
    if (!transactions.some(({ docChanged }) => docChanged)) return null
    doc.descendants((node, start) => {
      if (node.type.name === "wikiLink" && textColor.isInSet(node.marks)) {
        tr.removeMark(start, start + 1, textColor)
      }
    })
    return tr.docChanged ? tr : null
  },
})
