/** Turns selected text, or a typed "@", into a link to a note. */

import { type EditorState, TextSelection } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { splitMath } from "#exchange/markdown/formulas.ts"
import { linkHref } from "#exchange/markdown/linkRuns.ts"
import {
  contentLength,
  joinContent,
  linkLabel,
  sliceContent,
  textToContent,
} from "#model/content/contentText.ts"
import type {
  InlineContent,
  InlineMark,
  InlineNode,
  WikiLinkAttrs,
  WikiLinkNode,
} from "#model/content/inlineContent.ts"
import { isOfferedAsLink } from "#model/objects/builtinClasses.ts"
import { type Objects, objectsThat } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { findBlock, resolvePane } from "#model/store/outlineState.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import { newestFirst, type RankedObject, rankObjectsByTitle } from "#model/titles/nameMatching.ts"
import { aliasesOf } from "#model/titles/objectNames.ts"
import { normalizeTitle, titleKey } from "#model/titles/titleKeys.ts"
import { firstOf } from "#shared/lib/firstOf.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { blockRefText, objectTitleOrMissing } from "../content/linkLooks.ts"
import { isNameTaken, newObjectRows, objectRow } from "../menus/objectSuggestions.ts"
import type { SuggestItem } from "../menus/suggestState.ts"
import { holdsCode, textBefore, textStart } from "../surface/editorText.ts"
import {
  closeFormatToolbar,
  formatToolbarStore,
  type SuperLinkSnapshot,
  showFormatToolbar,
  toolbarAnchor,
} from "./formatToolbarStore.ts"

const paneOf = (pane: string) => resolvePane(outlineStore.getState(), pane)

/** The text between two positions as the page shows it. */
const readText = ({ doc }: EditorState, from: number, to: number): string =>
  doc.textBetween(from, to, null, ({ type, attrs }) => {
    if (type.name === "wikiLink") {
      return linkLabel(attrs as WikiLinkAttrs) ?? objectTitleOrMissing(attrs.id)
    }
    return type.name === "blockRef" ? blockRefText(attrs.id) : " "
  })

/** Behind a Latin letter or a digit the "@" belongs to an address, as in "ada@example.com" and "react@19". */
const typedAtSign = (state: EditorState) => {
  const { from: caret, empty } = state.selection
  const isTyped = empty && /(?<![\p{Script=Latin}\p{N}])@$/u.test(textBefore(state))
  return isTyped ? { from: caret - 1, to: caret } : null
}

/** Opens the list of notes for the selected text, or for an "@" that was just typed. */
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

/** The text for which the list was opened. Null if it has changed since. */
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

/** Closes the list and restores the selection. */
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

/** Whether the link replaces a typed "@", and not a selection or nothing. */
export const replacesAtSign = (snapshot: SuperLinkSnapshot | null): boolean =>
  Boolean(snapshot?.insert && snapshot.from < snapshot.to)

/** Closes the list and inserts the text of its field behind the "@". */
export const keepTyped = (view: EditorView, typed: string): void => {
  const { mention } = formatToolbarStore.getState()
  const isChanged = !currentSuperLink(view)
  cancelSuperLink(view)
  if (!mention?.insert || outlineStore.getState().editing?.id !== mention.editing.id) return
  // If the line was changed meanwhile, the text goes where the caret is now.
  if (isChanged) view.focus()
  if (!typed) return
  view.dispatch(view.state.tr.insertText(typed).scrollIntoView())
}

/**
 * Writes the text behind the "@" when the list ends with its page. If the line is another one by now, the
 * text has found its place.
 */
export const keepTypedInNote = (snapshot: SuperLinkSnapshot, typed: string): void => {
  const { block, editing, insert, to } = snapshot
  const found = findBlock(outlineStore.getState().trees, block.id)
  if (!insert || editing.cell || !typed.trim() || found?.block !== block) return
  const at = to - textStart
  const content = joinContent(
    sliceContent(block.content, 0, at),
    textToContent(typed),
    sliceContent(block.content, at, contentLength(block.content)),
  )
  dispatch({ type: "setContent", id: block.id, content }, undefined, found)
}

/** Closes the list and deletes the "@". */
export const removeAtSign = (view: EditorView): void => {
  const snapshot = currentSuperLink(view)
  cancelSuperLink(view)
  if (snapshot) view.dispatch(view.state.tr.delete(snapshot.from, snapshot.to))
}

// The link

type LinkObstacle = "break" | "link" | "url" | "code" | "empty"

export type SelectionLink =
  | { readonly ok: false; readonly reason: LinkObstacle }
  | {
      readonly ok: true
      readonly node: WikiLinkNode
      /** Formats that only a part of the text has. The link can't keep them. */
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

/** Makes a link of the selected content, with its text as the label. */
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

// The notes, ranked by how well their titles match the words

interface TitleTokens {
  readonly key: string
  /** Words and numbers without duplicates. */
  readonly tokens: readonly string[]
  /** All numbers in their order. */
  readonly numbers: readonly string[]
}

const word = /\p{L}[\p{L}\p{M}]*|\p{Nd}+(?:\.\p{Nd}+)*/gu
const isNumber = (token: string): boolean => /^\p{Nd}/u.test(token)

export const titleTokens = (text: string): TitleTokens => {
  const found = normalizeTitle(text).match(word) ?? []
  return { key: titleKey(text), tokens: [...new Set(found)], numbers: found.filter(isNumber) }
}

const lengthOf = (tokens: readonly string[]): number => tokens.join("").length

/** "Plan 2024" isn't "Plan 2023". */
const hasOtherNumbers = (title: TitleTokens, words: TitleTokens): boolean =>
  title.numbers.length > 0 &&
  words.numbers.length > 0 &&
  title.numbers.join("|") !== words.numbers.join("|")

/** How well a title matches the words, from 0 to 10000. */
export const superLinkScore = (title: TitleTokens, words: TitleTokens): number => {
  if (title.key === words.key) return 10_000
  if (hasOtherNumbers(title, words)) return 0
  if (title.key.includes(words.key)) return title.key.startsWith(words.key) ? 8500 : 8000
  const shared = words.tokens.filter(token => title.tokens.includes(token))
  const share = lengthOf(shared) / Math.max(1, lengthOf(words.tokens))
  if (words.tokens.length >= 2 && shared.length === words.tokens.length) {
    return 7000 + share * 100
  }
  // A short title of one word would match almost any text.
  const isTelling = title.tokens.length >= 2 || title.key.replace(/\s/g, "").length >= 4
  const isWithin =
    title.tokens.every(token => words.tokens.includes(token)) ||
    (/\p{Script=Han}/u.test(title.key) && words.key.includes(title.key))
  if (isTelling && title.tokens.length && isWithin) return 6000 + share * 500 + title.key.length
  const most = Math.max(title.tokens.length, words.tokens.length)
  const isClose = shared.length >= 2 && shared.length / most >= 0.66
  return isClose && !shared.every(isNumber) ? 5000 + share * 500 : 0
}

const known = new WeakMap<ObjectRecord, readonly TitleTokens[]>()

/** The words of the title and of all aliases. */
const tokensOf = (object: ObjectRecord): readonly TitleTokens[] => {
  let tokens = known.get(object)
  if (!tokens) {
    tokens = [object.title, ...aliasesOf(object)].map(titleTokens)
    known.set(object, tokens)
  }
  return tokens
}

const linkable = objectsThat(
  object => isLive(object) && Boolean(isOfferedAsLink(object.objectClassId)),
)

/** The notes whose names match selected words best. */
const matchesOfWords = (objects: Iterable<ObjectRecord>, selected: string): RankedObject[] => {
  const words = titleTokens(selected)
  const scoreOf = (object: ObjectRecord) =>
    words.key ? Math.max(...tokensOf(object).map(title => superLinkScore(title, words))) : 1
  const candidates = [...objects]
    .map(object => ({ object, score: scoreOf(object) }))
    .filter(({ score }) => score > 0)
  return firstOf(
    candidates,
    8,
    (a, b) =>
      b.score - a.score || newestFirst(a.object, b.object) || (a.object.id < b.object.id ? -1 : 1),
  )
}

/** The matching notes, and then rows for new ones. */
export const superLinkItems = (
  objects: Objects,
  query: string,
  isSelected: boolean,
): SuggestItem[] => {
  const notes = linkable(objects).values()
  const found = isSelected ? matchesOfWords(notes, query) : rankObjectsByTitle(notes, query)
  const isNew = titleKey(query) !== "" && !isNameTaken(objects, query)
  return [...found.map(objectRow), ...(isNew ? newObjectRows(query) : [])]
}
