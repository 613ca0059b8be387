/** Turns text that stands in a note already into a link to a note. */
import { type EditorState, TextSelection } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { splitMath } from "#exchange/markdown/formulas.ts"
import { linkHref } from "#exchange/markdown/linkRuns.ts"
import { findLinks } from "#exchange/markdown/textScanners.ts"
import { linkLabel } from "#model/content/contentText.ts"
import type {
  InlineContent,
  InlineMark,
  InlineNode,
  WikiLinkAttrs,
  WikiLinkNode,
} from "#model/content/inlineContent.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { blockRefText, objectTitleOrMissing } from "../content/referenceText.ts"
import { holdsCode } from "../surface/editorText.ts"
import { linkAddressAtCaret } from "../surface/inputRules.ts"
import {
  closeFormatToolbar,
  formatToolbarStore,
  type SuperLinkSnapshot,
  showFormatToolbar,
  toolbarAnchor,
} from "./formatToolbarStore.ts"

const paneOf = (pane: string) => resolvePane(outlineStore.getState(), pane)

/** What the text between two positions reads like on the page. */
const readText = ({ doc }: EditorState, from: number, to: number): string =>
  doc.textBetween(from, to, null, ({ type, attrs }) => {
    if (type.name === "wikiLink") {
      return linkLabel(attrs as WikiLinkAttrs) ?? objectTitleOrMissing(attrs.id)
    }
    return type.name === "blockRef" ? blockRefText(attrs.id) : " "
  })

const typedAtSign = ({ doc, selection }: EditorState) => {
  const { from: caret, empty } = selection
  const isTyped = empty && caret >= 2 && doc.textBetween(caret - 1, caret) === "@"
  return isTyped ? { from: caret - 1, to: caret } : null
}

/** Offers notes for the selected text, or for the "@" that was just typed. */
export const openSuperLink = (
  view: EditorView,
  state: EditorState,
  blockId: string,
  atSign: boolean,
): void => {
  const range = atSign ? typedAtSign(state) : state.selection
  const { editing } = outlineStore.getState()
  if (!range || editing?.id !== blockId || view.composing || holdsCode(state)) return
  const pane = paneOf(editing.pane)
  const block = pane?.tree.blocks.get(blockId)
  if (!pane || !block) return
  const { from, to } = range
  const insert = atSign || from === to
  const text = insert ? "" : readText(state, from, to)
  formatToolbarStore.setState({
    open: true,
    hidden: false,
    mode: "mention",
    mention: { state, editing, objectId: pane.objectId, block, text, from, to, insert },
    ...toolbarAnchor(view, from, to),
    from,
    to,
    blockId,
    kind: block.kind ?? null,
  })
}

/** Null as soon as the text is another one than the choice was opened for. */
export const currentSuperLink = ({ state }: EditorView): SuperLinkSnapshot | null => {
  const { open, mode, mention } = formatToolbarStore.getState()
  if (!open || mode !== "mention" || !mention) return null
  const { editing } = outlineStore.getState()
  if (editing !== mention.editing) return null
  const pane = paneOf(editing.pane)
  const isSame =
    pane?.objectId === mention.objectId &&
    pane.tree.blocks.get(editing.id) === mention.block &&
    state.doc.eq(mention.state.doc)
  return isSame ? mention : null
}

/** Closes the choice and gives back the selection. */
const cancelSuperLink = (view: EditorView): void => {
  const snapshot = currentSuperLink(view)
  closeFormatToolbar()
  if (!snapshot) return
  const { anchor, head } = snapshot.state.selection
  view.focus()
  view.dispatch(
    view.state.tr.setSelection(TextSelection.create(view.state.doc, anchor, head)).scrollIntoView(),
  )
  showFormatToolbar(view, snapshot.editing.id)
}

/** Behind a typed "@", what the field holds may be the rest of an address and no name of a note. */
export const isMailAddress = (snapshot: SuperLinkSnapshot | null, typed: string): boolean => {
  if (!snapshot?.insert) return false
  const { state, from } = snapshot
  const before = /\S+$/.exec(state.doc.textBetween(1, from, null, " "))?.[0]
  const address = `${before}@${typed}`
  const [link] = before ? findLinks(address) : []
  return link?.start === 0 && link.end === address.length
}

/** Closes the choice. What was typed in its field goes on behind the "@". */
export const keepTyped = (view: EditorView, typed: string): void => {
  const isAtSign = currentSuperLink(view)?.insert
  cancelSuperLink(view)
  if (!isAtSign || !typed) return
  const text = typed.trimEnd()
  const change = view.state.tr.insertText(text)
  const blanks = typed.slice(text.length)
  if (blanks) linkAddressAtCaret(change).insertText(blanks)
  view.dispatch(change.scrollIntoView())
}

// The link

type LinkObstacle = "break" | "link" | "url" | "code" | "empty"

export type SelectionLink =
  | { readonly ok: false; readonly reason: LinkObstacle }
  | {
      readonly ok: true
      readonly node: WikiLinkNode
      /** The looks of some of the text, which the link can't have. */
      readonly dropped: readonly InlineMark["type"][]
    }

const has = (type: InlineMark["type"]) => (node: InlineNode) =>
  node.marks?.some(mark => mark.type === type) ?? false

const obstacleIn = (content: InlineContent, text: string): LinkObstacle | null => {
  if (content.some(({ type }) => type === "hardBreak")) return "break"
  if (content.some(({ type }) => type === "wikiLink" || type === "blockRef")) return "link"
  if (content.some(node => linkHref(node) !== null || has("link")(node))) return "url"
  if (content.some(has("code")) || splitMath(text).some(piece => "tex" in piece)) return "code"
  return text.trim() ? null : "empty"
}

/** The link that the selected content becomes, with its text as the label. */
export const wikiLinkFromSelection = (content: InlineContent, id: string): SelectionLink => {
  const label = content.map(node => (node.type === "text" ? node.text : "")).join("")
  const reason = obstacleIn(content, label)
  if (reason) return { ok: false, reason }
  const marks = content.flatMap(node => node.marks ?? [])
  const isShared = (mark: InlineMark) =>
    content.every(node => node.marks?.some(other => sameValue(other, mark)))
  const shared = (content[0]?.marks ?? []).filter(isShared)
  const dropped = new Set(marks.filter(mark => !isShared(mark)).map(({ type }) => type))
  return {
    ok: true,
    node: { type: "wikiLink", attrs: { id, label }, ...(shared.length && { marks: shared }) },
    dropped: [...dropped],
  }
}
