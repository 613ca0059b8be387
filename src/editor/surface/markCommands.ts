import { toggleMark as toggleMarkType } from "prosemirror-commands"
import type { Attrs, MarkType, Node } from "prosemirror-model"
import { type Command, type EditorState, Plugin, TextSelection } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { withMarks } from "#exchange/markdown/markRuns.ts"
import { joinContent } from "#model/content/contentText.ts"
import type { InlineContent, InlineMark, TextNode } from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { historyGroup } from "#model/store/outlineStore.ts"
import { dismissToast, showToast } from "#shared/lib/toasts.ts"
import { isTextColor, type TextColor } from "../content/colors.ts"
import { editorSchema } from "../content/schema.ts"
import {
  contentBetween,
  contentFragment,
  holdsCode,
  marksAtCaret,
  textStart,
} from "./editorText.ts"

const { code, link, textColor } = editorSchema.marks

/** Removes the mark if all of the selected text has it, and adds it otherwise. */
export const toggleMark = (name: InlineMark["type"], attributes?: Attrs): Command =>
  toggleMarkType(editorSchema.marks[name], attributes, { removeWhenPresent: false })

const selectedNodes = ({ doc, selection }: EditorState): Node[] => {
  const nodes: Node[] = []
  doc.nodesBetween(selection.from, selection.to, (node, start) => {
    if (!node.isInline) return
    const { from, to } = selection
    nodes.push(node.isText ? node.cut(Math.max(0, from - start), to - start) : node)
  })
  return nodes
}

/** Whether `toggleMark` would remove the mark. Blanks don't count. */
export const isMarked = (state: EditorState, name: InlineMark["type"]): boolean => {
  const seen = selectedNodes(state).filter(node => !node.isText || node.text!.trim())
  return seen.length > 0 && seen.every(({ marks }) => editorSchema.marks[name].isInSet(marks))
}

/** The attribute of a mark that all texts share. Null if they differ. */
const sharedAttribute = (texts: readonly Node[], mark: MarkType, name: string): unknown => {
  const values = new Set(texts.map(({ marks }) => mark.isInSet(marks)?.attrs[name] ?? null))
  return values.size === 1 ? [...values][0] : null
}

export const selectedTextColor = (state: EditorState): TextColor | null => {
  const texts = selectedNodes(state).filter(node => node.isText && !code.isInSet(node.marks))
  const color = sharedAttribute(texts, textColor, "color")
  return isTextColor(color) ? color : null
}

/** The address of the first link, if all of the selected text is linked. */
export const selectedLink = (state: EditorState): string | null => {
  const hrefs = selectedNodes(state)
    .filter(node => node.isText)
    .map(({ marks }) => link.isInSet(marks)?.attrs.href)
  return hrefs.every(href => typeof href === "string") ? (hrefs[0] ?? null) : null
}

/** Links the selected text, or changes the whole link around it. Without an address the link is removed. */
export const setLink =
  (href: string): Command =>
  ({ doc, selection, tr }, dispatch) => {
    let { from, to } = selection
    const around = link.isInSet(doc.nodeAt(from)?.marks ?? [])
    // A link can consist of several texts, for example if a word is bold.
    const reach: [number, number][] = []
    doc.firstChild!.forEach((node, offset) => {
      const [start, end] = [textStart + offset, textStart + offset + node.nodeSize]
      if (!around?.isInSet(node.marks)) return
      const last = reach.at(-1)
      if (last?.[1] === start) last[1] = end
      else reach.push([start, end])
    })
    const whole = reach.find(([start, end]) => start <= from && to <= end)
    if (whole) [from, to] = whole
    if (!href) tr.removeMark(from, to, link)
    else {
      doc.nodesBetween(from, to, (node, start) => {
        if (!node.isText) return
        const end = Math.min(to, start + node.nodeSize)
        tr.addMark(Math.max(from, start), end, link.create({ href }))
      })
    }
    dispatch?.(tr)
    return true
  }

/** Whether typed text becomes code, in a code block or in inline code. */
export const isInCode = (state: EditorState): boolean =>
  holdsCode(state) || code.isInSet(marksAtCaret(state)) !== undefined

/** Colours the selected text, except for inline code. Does nothing for unknown colours. */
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

/** Removes colours from links to notes, which have the colour of their type. */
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

// The key for inline code

const hintId = "inline-code"

export const showInlineCodeHint = (): void => {
  showToast(translate("inlineCode.selectText"), { id: hintId, duration: 5000 })
}

const isUnlinkedText = (content: InlineContent): content is readonly TextNode[] =>
  content.every(node => node.type === "text" && !node.marks?.some(({ type }) => type === "link"))

const isCode = ({ marks }: TextNode): boolean => marks?.some(({ type }) => type === "code") ?? false

/** The text as inline code without other marks, or as plain text if all is code. Null if it has links. */
export const inlineCodeOf = (content: InlineContent): InlineContent | null => {
  if (!content.length || !isUnlinkedText(content)) return null
  const marks = content.every(isCode) ? [] : [{ type: "code" } as const]
  return joinContent(content.map(({ text }) => withMarks({ type: "text", text }, marks)))
}

export const toggleInlineCode = (view: EditorView, state: EditorState): void => {
  const { from, to, anchor, head } = state.selection
  const runs = inlineCodeOf(contentBetween(state, from, to))
  if (!runs) {
    showInlineCodeHint()
    return
  }
  dismissToast(hintId)
  const change = state.tr.replaceWith(from, to, contentFragment(state, runs))
  change.setSelection(TextSelection.create(change.doc, anchor, head))
  historyGroup(() => view.dispatch(change))
}
