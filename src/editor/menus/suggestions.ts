/** Watches the text at the caret and opens, fills, steers and closes the list that it asks for. */
import type { EditorView } from "prosemirror-view"
import { normalizeSearchQuery } from "#data/api/debouncedSearch.ts"
import { areTitlesKnown, findNote, titlesKnown } from "#data/objects/findObjects.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { pushRecentEmoji, readRecentEmoji, recentTagsPref } from "#data/prefs/recentChoices.ts"
import { areCodeBrackets } from "#exchange/markdown/linkTitles.ts"
import { hasCaption } from "#model/blocks/blockKinds.ts"
import { objectCharacter } from "#model/content/contentText.ts"
import { AppError } from "#model/errors/appError.ts"
import { currentLanguage } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { findBlock } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { straightKey } from "#model/titles/titleKeys.ts"
import { arrowDirection, wrapIndex } from "#shared/lib/keyLayers.ts"
import { composesEveryWord } from "#shared/lib/platform.ts"
import {
  cachedEmojiList,
  emojiQueryAtEnd,
  loadEmojiData,
  searchEmoji,
} from "../emoji/emojiLookup.ts"
import { keyPlugin } from "../keys/keyPress.ts"
import { noteIdleEnter } from "../keys/nextLineKeys.ts"
import { holdsCode, marksAtCaret, textEnd } from "../surface/editorText.ts"
import { isInOpenCode, writtenText } from "../surface/inputRules.ts"
import { startBlockSearch } from "./blockSearch.ts"
import { caretAnchorAt, insertEmoji, insertSuggestion } from "./linkInsertion.ts"
import { hideMoreTypes, showMoreTypes, suggestObjects } from "./objectSuggestions.ts"
import { runSlashItem } from "./runSlashItem.ts"
import { filterSlashItems } from "./slashItems.ts"
import {
  closeSuggestions,
  type SuggestItem,
  type SuggestKind,
  type SuggestMenu,
  suggestMenuState,
} from "./suggestState.ts"
import { beginsTag, insertTag, suggestTags } from "./tagSuggestions.ts"
import {
  blockQuery,
  blockRefTrigger,
  dismissTrigger,
  isLongForTag,
  leaveAsText,
  leavesFormulaOpen,
  opensList,
  slashQuery,
  slashTrigger,
  type TypedQuery,
  tagQuery,
  tagTrigger,
  typedWikiLink,
  wikiLinkTrigger,
  wikiQuery,
} from "./triggers.ts"

/** The text before the caret, and the editor that it stands in. */
interface Typed {
  readonly view: EditorView
  readonly text: string
  readonly blockId: string
}

/** Indexes in the text before the caret count from 0, positions in the document from 1. */
const positionOf = (at: number): number => at + 1

const { getState, setState } = suggestMenuState

/** The list may be open already, for this very trigger. */
const isOpenAt = (kind: SuggestKind, { at }: TypedQuery): boolean => {
  const menu = getState()
  return menu.open && menu.kind === kind && menu.from === positionOf(at)
}

let openedAt = 0

const openMenu = (
  { view }: Typed,
  kind: SuggestKind,
  { at, query }: TypedQuery,
  rows: Partial<SuggestMenu>,
): void => {
  if (!getState().open) openedAt = performance.now()
  setState({ open: true, kind, query, ...caretAnchorAt(view, positionOf(at)), ...rows })
}

/** The highlight stays while the text does. */
const keptIndex = (kind: SuggestKind, typed: TypedQuery, count: number, first = 0): number => {
  const { query, index } = getState()
  return isOpenAt(kind, typed) && query === typed.query ? Math.min(index, count - 1) : first
}

// What was typed to its end

/** True when the text was a link and has become one. */
const completeWikiLink = ({ view, text }: Typed): boolean => {
  const link = view.composing ? null : typedWikiLink(text)
  if (!link || !opensList(view.state, wikiLinkTrigger, positionOf(link.at))) return false
  // In code, brackets are brackets.
  if (isInOpenCode(text.slice(0, link.at))) return false
  const { title } = link
  const found = findNote(title)
  if (!found && areCodeBrackets(title)) return false
  const isAlias = found && straightKey(found.title) !== straightKey(title)
  const item = { kind: "newObject", title, objectClassId: classIds.concept } as const
  try {
    insertSuggestion(view, positionOf(link.at), item, link.label ?? (isAlias ? title : undefined))
  } catch (error) {
    // Several notes are called so: the text stays as it is.
    if (!(error instanceof AppError)) throw error
    closeSuggestions()
  }
  return true
}

// The lists. Each opens, or answers that the text doesn't ask for it.

type OpenList = (typed: Typed) => boolean

const openObjectMenu: OpenList = typed => {
  const found = wikiQuery(typed.text)
  if (!found) return false
  if (!opensList(typed.view.state, wikiLinkTrigger, positionOf(found.at))) {
    closeSuggestions()
    return true
  }
  const isSame = isOpenAt("object", found) && getState().query === found.query
  if (isSame && getState().moreFor !== null) openMenu(typed, "object", found, {})
  else {
    const items = suggestObjects(found.query)
    const index = keptIndex("object", found, items.length)
    openMenu(typed, "object", found, { items, index: Math.max(0, index), moreFor: null })
  }
  return true
}

const openBlockMenu: OpenList = typed => {
  const found = blockQuery(typed.text)
  if (!found || !opensList(typed.view.state, blockRefTrigger, positionOf(found.at))) return false
  const isOpen = isOpenAt("block", found)
  const isChanged = !isOpen || getState().query !== found.query
  openMenu(typed, "block", found, { moreFor: null, ...(!isOpen && { items: [], index: 0 }) })
  if (isChanged) startBlockSearch(found.query, typed.blockId, !isOpen)
  return true
}

const openTagMenu: OpenList = typed => {
  const { view, text } = typed
  const found = tagQuery(text)
  if (!found || !opensList(view.state, tagTrigger, positionOf(found.at)) || leavesFormulaOpen(text))
    return false
  if (marksAtCaret(view.state).some(({ type }) => ["code", "link"].includes(type.name)))
    return false
  const { objects } = outlineStore.getState()
  const isSpaced = /\s/.test(found.query) && !beginsTag(objects, found.query)
  if (isSpaced && isLongForTag(found.query)) return false
  const items = suggestTags(objects, currentPref(recentTagsPref), found.query)
  if (!items.length) return false
  const first = items[0]!.kind === "tag" && !isSpaced ? 0 : -1
  openMenu(typed, "tag", found, {
    items,
    index: keptIndex("tag", found, items.length, first),
    moreFor: null,
  })
  return true
}

/**
 * Behind a Latin letter or a digit a slash is mostly text, so that Enter runs no command there: "and/or",
 * "1/2". So it is behind the signs that go with them: "~/text", "5 €/h", ":/".
 */
const isBehindWord = (before: string): boolean =>
  /[\p{Script=Latin}\p{N}\p{Sc}%~.:-]$/u.test(before)

/** Escape has left a colon here as text, for as long as a name stands behind it. */
let colonAsText: number | null = null

const lookAgain = (view: EditorView): void => {
  const { editing } = outlineStore.getState()
  if (editing && view.hasFocus()) updateSuggestions(view, editing.id)
}

/** The names come over the network at first; then the text is looked at once more. */
const loadEmojiNames = async (view: EditorView): Promise<void> => {
  try {
    await loadEmojiData(currentLanguage())
  } catch {
    // The next name tries again.
    return
  }
  lookAgain(view)
}

const openEmojiMenu: OpenList = typed => {
  const { view, text } = typed
  const query = emojiQueryAtEnd(text)
  const at = query === null ? null : text.length - query.length - 1
  if (colonAsText !== at) colonAsText = null
  if (query === null || at === null || colonAsText === at) return false
  if (marksAtCaret(view.state).some(({ type }) => type.name === "code")) return false
  const entries = cachedEmojiList(currentLanguage())
  if (!entries) {
    void loadEmojiNames(view)
    return false
  }
  const items = searchEmoji(entries, query, readRecentEmoji()).map(
    ({ emoji, label }) => ({ kind: "emoji", emoji, label }) as const,
  )
  if (!items.length) return false
  // Directly behind Chinese a colon mostly introduces words, which Enter must leave.
  const first = /\p{L}/u.test(text[at - 1] ?? "") ? -1 : 0
  const found = { at, query }
  openMenu(typed, "emoji", found, {
    items,
    index: keptIndex("emoji", found, items.length, first),
    moreFor: null,
  })
  return true
}

const openSlashMenu: OpenList = typed => {
  const found = slashQuery(typed.text)
  if (!found || !opensList(typed.view.state, slashTrigger, positionOf(found.at))) return false
  // These letters are still to become a Chinese word, as in any enumeration.
  if (typed.view.composing && typed.text[found.at] === "、") return false
  const { doc, selection } = typed.view.state
  const behind = doc.textBetween(selection.to, textEnd(doc), null, objectCharacter)
  const before = typed.text.slice(0, found.at)
  const blockEmpty = !(before + behind).trim()
  const block = findBlock(outlineStore.getState().trees, typed.blockId)?.block
  const items = filterSlashItems(found.query, { blockEmpty })
    .filter(({ action }) => !hasCaption(block?.kind) || !["kind", "divider"].includes(action.type))
    .map(item => ({ kind: "slash", item }) as const)
  if (!items.length) return false
  openMenu(typed, "slash", found, {
    items,
    index: keptIndex("slash", found, items.length, isBehindWord(before) ? -1 : 0),
    moreFor: null,
  })
  return true
}

/** In the order in which they are tried; the first that takes the text ends the search. */
const lists: readonly OpenList[] = [
  completeWikiLink,
  openObjectMenu,
  openBlockMenu,
  openTagMenu,
  openEmojiMenu,
  openSlashMenu,
]

export const updateSuggestions = (view: EditorView, blockId: string): void => {
  const { state } = view
  const isCell = outlineStore.getState().editing?.cell !== undefined
  const isHidden = view.composing && !composesEveryWord()
  const isEarly = !areTitlesKnown()
  if (isEarly || isHidden || isCell || !state.selection.empty || holdsCode(state)) {
    closeSuggestions()
    if (isEarly) void titlesKnown().then(() => lookAgain(view))
    return
  }
  const { from: caret } = state.selection
  const typed = { view, blockId, text: writtenText(state.doc, caret) }
  if (!lists.some(open => open(typed))) closeSuggestions()
}

// Choosing

export const chooseSuggestion = (view: EditorView, from: number, item: SuggestItem): void => {
  if (item.kind === "slash") runSlashItem(view, from, item.item)
  else if (item.kind === "emoji") {
    closeSuggestions()
    pushRecentEmoji(item.emoji)
    insertEmoji(view, from, view.state.selection.from, item.emoji)
  } else if (item.kind === "moreTypes") showMoreTypes(item.title)
  else if (item.kind === "tag" || item.kind === "newTag") insertTag(view, from, item)
  else insertSuggestion(view, from, item)
}

// Keys

const suggestKeyHandled = (key: string): boolean => {
  const { open, kind, query, items, index, moreFor } = getState()
  if (!open) return false
  if (key === "Enter" && (kind === "slash" || kind === "emoji") && index < 0) return false
  // Nothing is searched for yet, and a line may end with a sad face.
  if (key === "Enter" && kind === "block" && normalizeSearchQuery(query) === null) return false
  if (key === "ArrowRight") return items[index]?.kind === "moreTypes"
  if (key === "ArrowLeft") return moreFor !== null
  return ["ArrowUp", "ArrowDown", "Enter", "Tab", "Escape"].includes(key)
}

/** What was typed is text from now on, as long as its trigger stands. */
const dismiss = (view: EditorView, { kind, from }: SuggestMenu): void => {
  if (kind === "object" || kind === "tag") dismissTrigger(view, from)
  if (kind === "emoji") colonAsText = from - 1
  closeSuggestions()
}

const handleSuggestKey = (view: EditorView, { key }: KeyboardEvent): void => {
  const menu = getState()
  const { items, index, from, moreFor } = menu
  const item = items[index]
  const direction = arrowDirection(key)
  if (direction) {
    // With nothing highlighted, up leads to the last row and down to the first.
    const start = direction < 0 ? Math.max(index, 0) : index
    setState({ index: wrapIndex(start, direction, items.length) })
  } else if (key === "ArrowLeft" || (key === "Escape" && moreFor !== null)) hideMoreTypes()
  else if (key === "Escape") dismiss(view, menu)
  else if (item) chooseSuggestion(view, from, item)
  else {
    // The next letter would open the list again, and it would take the next Enter too.
    if (menu.kind === "tag") leaveAsText(view, from)
    if (key === "Enter") noteIdleEnter(view)
    closeSuggestions()
  }
}

/**
 * Korean is composed until the very key that comes next, which then opens a list that nobody has seen.
 * A tag is a text just as well, so the key does there what it always does.
 */
const isUnseenTagList = ({ timeStamp }: Event): boolean => {
  const { kind, query } = getState()
  return kind === "tag" && /\p{Script=Hangul}$/u.test(query) && timeStamp < openedAt + 100
}

export const suggestionKeys = keyPlugin(
  (view, event) =>
    suggestKeyHandled(event.key) && !isUnseenTagList(event) && handleSuggestKey(view, event),
)
