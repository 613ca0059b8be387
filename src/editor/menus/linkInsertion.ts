/** The one way by which menus and pickers put links into the text that is being edited. */
import type { Mark, Node } from "prosemirror-model"
import { TextSelection } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { resolveOrCreateId } from "#data/objects/byTitle.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { currentPane, knownBlock, resolvePane } from "#model/store/outlineState.ts"
import {
  historyGroup,
  outlineStore,
  setRefBlocks,
  setUndoCaret,
} from "#model/store/outlineStore.ts"
import { editorSchema } from "../content/schema.ts"
import { marksAtCaret } from "../surface/editorText.ts"
import { type CaretAnchor, closeSuggestions, type SuggestItemOf } from "./suggestState.ts"

export interface LinkedObject {
  readonly id: string
  /** It was made for the link. */
  readonly created: boolean
}

export const withCreatedFlag = (resolve: () => string): LinkedObject => {
  const { objects } = outlineStore.getState()
  const id = resolve()
  return { id, created: !objects.has(id) }
}

const emitLinkCreated = (targetId: string, createdTarget: boolean): void => {
  const state = outlineStore.getState()
  const pane = resolvePane(state, currentPane(state))
  if (pane) emitEvent("link.created", { objectId: pane.objectId, targetId, createdTarget })
}

/** Down to the caret: what one types for a list may go on to the next line, and stays in sight. */
export const caretAnchorAt = (view: EditorView, from: number): CaretAnchor => {
  const { left, top, bottom } = view.coordsAtPos(from)
  const caret = view.coordsAtPos(view.state.selection.from, -1)
  return { from, x: left, top, y: Math.max(bottom, caret.bottom) }
}

/** What is typed next looks as it would have before. */
const replaceText = ({ state, dispatch }: EditorView, from: number, to: number, node: Node): void =>
  historyGroup(() => {
    const change = state.tr.replaceWith(from, to, node)
    change.setSelection(TextSelection.create(change.doc, from + node.nodeSize))
    dispatch(change.ensureMarks(marksAtCaret(state)))
    setUndoCaret(state.selection.from - 1)
  })

/** Without an end it replaces everything up to the caret. */
export const insertObjectLink = (
  view: EditorView,
  from: number,
  { id, created }: LinkedObject,
  {
    to = view.state.selection.from,
    label,
    marks,
  }: { to?: number; label?: string | undefined; marks?: readonly Mark[] } = {},
): void => {
  const { wikiLink } = editorSchema.nodes
  replaceText(view, from, to, wikiLink.create({ id, label: label || null }, null, marks))
  emitLinkCreated(id, created)
  view.focus()
}

/**
 * The device learns where a block lies from the references to it, and there may be none yet. It would
 * take the block for a deleted one.
 */
const showFoundBlock = ({ blockId, objectId, content }: SuggestItemOf<"block">): void => {
  if (!content || knownBlock(outlineStore.getState(), blockId)) return
  setRefBlocks(new Map([[blockId, { objectId, content }]]))
  // From now on the device learns of its changes.
  dataStore.keepBody({ objectId }).catch(() => {})
}

/** May throw an `AppError` when the title is a name of several objects; the text then stays. */
export const insertSuggestion = (
  view: EditorView,
  from: number,
  item: SuggestItemOf<"object" | "newObject" | "block">,
  label?: string,
): void => {
  if (item.kind === "block") {
    closeSuggestions()
    showFoundBlock(item)
    const reference = editorSchema.nodes.blockRef.create({ id: item.blockId })
    replaceText(view, from, view.state.selection.from, reference)
    view.focus()
    return
  }
  const target =
    item.kind === "object"
      ? { id: item.objectId, created: false }
      : withCreatedFlag(() => resolveOrCreateId(item.title, item.objectClassId))
  closeSuggestions()
  const alias = item.kind === "object" ? item.alias : undefined
  insertObjectLink(view, from, target, { label: label ?? alias })
}

/** Code has no links. */
const canInsertWikiLink = ({ state }: EditorView): boolean => {
  const { $head } = state.selection
  return $head.parent.canReplaceWith($head.index(), $head.index(), editorSchema.nodes.wikiLink)
}

/** For what offers links beside the text. */
export const insertWikiLinkAtCaret = (view: EditorView, id: string): boolean => {
  if (!canInsertWikiLink(view)) return false
  const { head } = view.state.selection
  insertObjectLink(view, head, { id, created: false }, { to: head })
  return true
}

/** Puts the emoji in the place of the text between the positions, and the caret behind it. */
export const insertEmoji = (view: EditorView, from: number, to: number, emoji: string): void => {
  const change = view.state.tr.insertText(emoji, from, to)
  change.setSelection(TextSelection.create(change.doc, from + emoji.length))
  historyGroup(() => view.dispatch(change))
  view.focus()
}
