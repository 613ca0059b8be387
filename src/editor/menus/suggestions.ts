/** Opens, fills and closes the list that the text at the caret asks for, and handles its keys. */
import type { EditorView } from "prosemirror-view"
import { areTitlesKnown, findNote, titlesKnown } from "#data/objects/findObjects.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { pushRecentEmoji, readRecentEmoji, recentTagsPref } from "#data/prefs/recentChoices.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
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
import { rememberNameEnter } from "../keys/nextLineKeys.ts"
import { holdsCode, marksAtCaret, textEnd } from "../surface/editorText.ts"
import { isInOpenCode, writtenText } from "../surface/inputRules.ts"
import { startBlockSearch } from "./blockSearch.ts"
import { highlightedRow } from "./highlightedRow.ts"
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

/** The text before the caret, with its editor and block. */
interface Typed {
  readonly view: EditorView
  readonly text: string
  readonly blockId: string
}

/** Indexes in the text before the caret count from 0, positions in the document from 1. */
const positionOf = (at: number): number => at + 1

const { getState, setState } = suggestMenuState

/** Whether the list is open already for this trigger. */
const isOpenAt = (kind: SuggestKind, { at }: TypedQuery): boolean => {
  const menu = getState()
  return menu.open && menu.kind === kind && menu.from === positionOf(at)
}

/** When the rows for the typed text came. */
let filledAt = 0

const openMenu = (
  { view }: Typed,
  kind: SuggestKind,
  { at, query }: TypedQuery,
  rows: Partial<SuggestMenu>,
): void => {
  if (!isOpenAt(kind, { at, query }) || getState().query !== query) filledAt = performance.now()
  setState({ open: true, kind, query, ...caretAnchorAt(view, positionOf(at)), ...rows })
}

/** Opens the list with these rows. The highlighted row stays as long as the text does. */
const showRows = (
  typed: Typed,
  kind: SuggestKind,
  found: TypedQuery,
  items: readonly SuggestItem[],
): boolean => {
  const { query, index } = getState()
  const isSame = isOpenAt(kind, found) && query === found.query
  openMenu(typed, kind, found, {
    items,
    index: isSame
      ? Math.min(index, items.length - 1)
      : highlightedRow(items, found.query, typed.text.slice(0, found.at)),
    moreFor: null,
  })
  return true
}

// What was typed to its end

/** Makes a link of brackets that were just closed. False if the text isn't a link. */
const completeWikiLink = ({ view, text }: Typed): boolean => {
  const link = view.composing ? null : typedWikiLink(text)
  if (!link || !opensList(view.state, wikiLinkTrigger, positionOf(link.at))) return false
  // In code, brackets are text.
  if (isInOpenCode(text.slice(0, link.at))) return false
  const { title } = link
  const found = findNote(title)
  const isAlias = found && straightKey(found.title) !== straightKey(title)
  const item = { kind: "newObject", title, objectClassId: classIds.concept } as const
  try {
    insertSuggestion(view, positionOf(link.at), item, link.label ?? (isAlias ? title : undefined))
  } catch (error) {
    // The title is an alias of several notes, so the text stays.
    if (!(error instanceof AppError)) throw error
    closeSuggestions()
  }
  return true
}

// The lists. Each function opens its list, or returns false if the text doesn't ask for it.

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
  else showRows(typed, "object", found, suggestObjects(found.query))
  return true
}

const openBlockMenu: OpenList = typed => {
  const found = blockQuery(typed.text)
  if (!found || !opensList(typed.view.state, blockRefTrigger, positionOf(found.at))) return false
  const isOpen = isOpenAt("block", found)
  const isChanged = !isOpen || getState().query !== found.query
  // Until the search has ended, the last rows stay.
  const items = isOpen ? getState().items : []
  const index = isChanged ? highlightedRow(items, found.query) : getState().index
  openMenu(typed, "block", found, { moreFor: null, items, index })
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
  return items.length > 0 && showRows(typed, "tag", found, items)
}

/** The colon that stays text because Escape closed its list, as long as a name stands behind it. */
let colonAsText: number | null = null

const lookAgain = (view: EditorView): void => {
  const { editing } = outlineStore.getState()
  if (editing && view.hasFocus()) updateSuggestions(view, editing.id)
}

/** Loads the names of emoji and then looks at the text again. */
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
    entry => ({ kind: "emoji", ...entry }) as const,
  )
  return items.length > 0 && showRows(typed, "emoji", { at, query }, items)
}

const openSlashMenu: OpenList = typed => {
  const found = slashQuery(typed.text)
  if (!found || !opensList(typed.view.state, slashTrigger, positionOf(found.at))) return false
  // The letters behind this comma are still being composed into a Chinese word.
  if (typed.view.composing && typed.text[found.at] === "、") return false
  const { doc, selection } = typed.view.state
  const behind = doc.textBetween(selection.to, textEnd(doc), null, objectCharacter)
  const blockEmpty = !(typed.text.slice(0, found.at) + behind).trim()
  const block = findBlock(outlineStore.getState().trees, typed.blockId)?.block
  const items = filterSlashItems(found.query, { blockEmpty })
    .filter(
      ({ action }) =>
        !kindHolds(block?.kind, "caption") || !["kind", "divider"].includes(action.type),
    )
    .map(item => ({ kind: "slash", item }) as const)
  return items.length > 0 && showRows(typed, "slash", found, items)
}

/** The lists in the order in which they are tried. The first one that fits the text is opened. */
const lists: readonly OpenList[] = [
  completeWikiLink,
  openObjectMenu,
  openBlockMenu,
  openTagMenu,
  openEmojiMenu,
  openSlashMenu,
]

const endsInKorean = (text: string): boolean => /\p{Script=Hangul}$/u.test(text)

/**
 * Whether the letters are still those of the keys, as in "jian'ge" for "间隔". Korean is composed syllable by
 * syllable and is always readable, and so is everything on Android.
 */
const isUnreadable = ({ view, text }: Typed): boolean =>
  view.composing && !composesEveryWord() && !endsInKorean(text)

export const updateSuggestions = (view: EditorView, blockId: string): void => {
  const { state } = view
  const isCell = outlineStore.getState().editing?.cell !== undefined
  const isEarly = !areTitlesKnown()
  if (isEarly || isCell || !state.selection.empty || holdsCode(state)) {
    closeSuggestions()
    if (isEarly) void titlesKnown().then(() => lookAgain(view))
    return
  }
  const { from: caret } = state.selection
  const typed = { view, blockId, text: writtenText(state.doc, caret) }
  if (isUnreadable(typed) || !lists.some(open => open(typed))) closeSuggestions()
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
  const { open, items, index, moreFor } = getState()
  if (!open) return false
  // Without a highlighted row they do what they always do.
  if (["Enter", "Tab", "ArrowUp"].includes(key) && !items[index]) return false
  if (key === "ArrowRight") return items[index]?.kind === "moreTypes"
  if (key === "ArrowLeft") return moreFor !== null
  return ["ArrowUp", "ArrowDown", "Enter", "Tab", "Escape"].includes(key)
}

/** Closes the list. The text stays text as long as its trigger stands. */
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
    setState({ index: wrapIndex(index, direction, items.length) })
  } else if (key === "ArrowLeft" || (key === "Escape" && moreFor !== null)) hideMoreTypes()
  else if (key === "Escape") dismiss(view, menu)
  else if (item) {
    chooseSuggestion(view, from, item)
    if (key === "Enter" && item.kind === "tag") rememberNameEnter(view, item.title, menu.query)
  } else closeSuggestions()
}

/**
 * Whether the rows came after the key was pressed. Behind a Korean word, whose last syllable the key may only
 * have ended, it then does what it always does.
 */
const isUnseen = ({ timeStamp }: Event): boolean =>
  endsInKorean(getState().query) && timeStamp < filledAt

export const suggestionKeys = keyPlugin(
  (view, event) =>
    suggestKeyHandled(event.key) && !isUnseen(event) && handleSuggestKey(view, event),
)
