/** Opens, fills and closes the list that the text at the caret asks for, and handles its keys. */
import type { EditorView } from "prosemirror-view"
import { normalizeSearchQuery } from "#data/api/debouncedSearch.ts"
import { areTitlesKnown, findLinkedNote, titlesKnown } from "#data/objects/findObjects.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { pushRecentEmoji, readRecentEmoji, recentTagsPref } from "#data/prefs/recentChoices.ts"
import { areCodeBrackets } from "#exchange/markdown/linkTitles.ts"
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
import { rememberIdleEnter, rememberLinkingEnter } from "../keys/nextLineKeys.ts"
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

/** The highlighted row stays as long as the text does. */
const keptIndex = (kind: SuggestKind, typed: TypedQuery, count: number, first = 0): number => {
  const { query, index } = getState()
  return isOpenAt(kind, typed) && query === typed.query ? Math.min(index, count - 1) : first
}

// What was typed to its end

/** Makes a link of brackets that were just closed. False if the text isn't a link. */
const completeWikiLink = ({ view, text }: Typed): boolean => {
  const link = view.composing ? null : typedWikiLink(text)
  if (!link || !opensList(view.state, wikiLinkTrigger, positionOf(link.at))) return false
  // In code, brackets are text.
  if (isInOpenCode(text.slice(0, link.at))) return false
  const { title } = link
  const found = findLinkedNote(title)
  if (!found && areCodeBrackets(title)) return false
  const isAlias = found && straightKey(found.title) !== straightKey(title)
  const { id: objectId, objectClassId = classIds.concept } = found ?? {}
  const item = objectId
    ? ({ kind: "object", objectId, title, objectClassId } as const)
    : ({ kind: "newObject", title, objectClassId } as const)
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
 * Whether a slash is mostly text, so that Enter must run no command. It is behind letters, digits and the
 * signs that go with them, as in "and/or", "1/2", "~/text", "5 €/h" and ":/". Chinese has no blanks before
 * a command, but a unit such as that in "公里/h" has a single letter.
 */
const isTextSlash = (before: string, query: string): boolean =>
  /[\p{Script=Latin}\p{N}\p{Sc}%~.:-]$/u.test(before) || (/\S$/.test(before) && query.length < 2)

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
    ({ emoji, label }) => ({ kind: "emoji", emoji, label }) as const,
  )
  if (!items.length) return false
  // Directly behind Chinese text, a colon mostly introduces words. Enter must not replace them.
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
  // The letters behind this comma are still being composed into a Chinese word.
  if (typed.view.composing && typed.text[found.at] === "、") return false
  const { doc, selection } = typed.view.state
  const behind = doc.textBetween(selection.to, textEnd(doc), null, objectCharacter)
  const before = typed.text.slice(0, found.at)
  const blockEmpty = !(before + behind).trim()
  const block = findBlock(outlineStore.getState().trees, typed.blockId)?.block
  const items = filterSlashItems(found.query, { blockEmpty })
    .filter(
      ({ action }) =>
        !kindHolds(block?.kind, "caption") || !["kind", "divider"].includes(action.type),
    )
    .map(item => ({ kind: "slash", item }) as const)
  if (!items.length) return false
  openMenu(typed, "slash", found, {
    items,
    index: keptIndex("slash", found, items.length, isTextSlash(before, found.query) ? -1 : 0),
    moreFor: null,
  })
  return true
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
  const { open, kind, query, items, index, moreFor } = getState()
  if (!open) return false
  // As no row is chosen, they make the next line and lead to the one above.
  if (["Enter", "ArrowUp"].includes(key) && index < 0) return false
  // Without a text to search for, the line may just end with a sad face.
  if (key === "Enter" && kind === "block" && normalizeSearchQuery(query) === null) return false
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
    if (key === "Enter" && item.kind === "tag") rememberLinkingEnter(view, item.title, menu.query)
  } else {
    // Otherwise the next letter would open the list again, and it would take the next Enter, too.
    if (menu.kind === "tag") leaveAsText(view, from)
    if (key === "Enter") rememberIdleEnter(view)
    closeSuggestions()
  }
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
