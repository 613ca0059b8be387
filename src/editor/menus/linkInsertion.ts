/** Inserts links into the edited text. All menus and pickers use this. */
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
  /** Whether the object was created for this link. */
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

/**
 * The place for a popup. It reaches down to the caret, since the typed text can continue in the next line.
 */
export const caretAnchorAt = (view: EditorView, from: number): CaretAnchor => {
  const { left, top, bottom } = view.coordsAtPos(from)
  const caret = view.coordsAtPos(view.state.selection.from, -1)
  return { from, x: left, top, y: Math.max(bottom, caret.bottom) }
}

/** Replaces text by a link. The next typed letters keep the look of the text around. */
const replaceText = ({ state, dispatch }: EditorView, from: number, to: number, node: Node): void =>
  historyGroup(() => {
    const change = state.tr.replaceWith(from, to, node)
    change.setSelection(TextSelection.create(change.doc, from + node.nodeSize))
    dispatch(change.ensureMarks(marksAtCaret(state)))
    setUndoCaret(state.selection.from - 1)
  })

/** Inserts a link to a note. Without `to` it replaces the text up to the caret. */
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
 * Makes a block known that was found on the server. Devices learn the places of blocks from references to
 * them; a block without any would be shown as deleted.
 */
const showFoundBlock = ({ blockId, objectId, content }: SuggestItemOf<"block">): void => {
  if (!content || knownBlock(outlineStore.getState(), blockId)) return
  setRefBlocks(new Map([[blockId, { objectId, content }]]))
  // From now on the note is synced, so that the device learns of changes to the block.
  dataStore.keepBody({ objectId }).catch(() => {})
}

/** Inserts the chosen row of the list. Throws an `AppError` if the title is an alias of several notes. */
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

/** Whether a link can stand at the caret. In code it can't. */
const canInsertWikiLink = ({ state }: EditorView): boolean => {
  const { $head } = state.selection
  return $head.parent.canReplaceWith($head.index(), $head.index(), editorSchema.nodes.wikiLink)
}

/** Inserts a link at the caret, for lists of notes beside the text. */
export const insertWikiLinkAtCaret = (view: EditorView, id: string): boolean => {
  if (!canInsertWikiLink(view)) return false
  const { head } = view.state.selection
  insertObjectLink(view, head, { id, created: false }, { to: head })
  return true
}

/** Replaces text by an emoji and puts the caret behind it. */
export const insertEmoji = (view: EditorView, from: number, to: number, emoji: string): void => {
  const change = view.state.tr.insertText(emoji, from, to)
  change.setSelection(TextSelection.create(change.doc, from + emoji.length))
  historyGroup(() => view.dispatch(change))
  view.focus()
}
