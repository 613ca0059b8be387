/**
 * Finds the characters that open a list at the caret: whether they were just typed, and the text behind
 * them. Links and line breaks count as one character, as in the document.
 */
import type { Node } from "prosemirror-model"
import { type EditorState, Plugin, PluginKey, type Transaction } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { addressStops, parseWikiLinkSyntax } from "#exchange/markdown/textScanners.ts"
import { objectCharacter } from "#model/content/contentText.ts"
import { textEnd, textStart } from "../surface/editorText.ts"

// Triggers that were just typed

interface Trigger {
  readonly pattern: RegExp
  readonly length: number
  /** Whether the trigger only works when typed, and not when pasted or dropped. */
  readonly typedOnly: boolean
  /** Whether a blank behind the trigger makes it text, as in "[[ " and "# ". */
  readonly endsAtBlank: boolean
}

/** If there are more than two brackets, the last two open the list. */
export const wikiLinkTrigger: Trigger = {
  pattern: /\[\[(?!\[)|【【(?!【)/g,
  length: 2,
  typedOnly: false,
  endsAtBlank: true,
}

export const tagTrigger: Trigger = {
  pattern: /[#＃]/g,
  length: 1,
  typedOnly: true,
  endsAtBlank: true,
}

/** If there are more than two parentheses, the last two open the list. */
export const blockRefTrigger: Trigger = {
  pattern: /\((?=\()/g,
  length: 1,
  typedOnly: true,
  endsAtBlank: false,
}

/** Not for pasted text, since a path ends with a slash and a word, too. */
export const slashTrigger: Trigger = {
  pattern: /[/、]/g,
  length: 1,
  typedOnly: true,
  endsAtBlank: false,
}

const triggers = [wikiLinkTrigger, tagTrigger, blockRefTrigger, slashTrigger]

/** Whether the text, once it is typed, can open a list. That of an "@" has a field of its own. */
export const hasTrigger = (text: string): boolean =>
  text.includes("@") || triggers.some(({ pattern }) => text.search(pattern) >= 0)

interface TriggerMatch {
  readonly trigger: Trigger
  readonly from: number
  readonly text: string
  /** Whether the trigger was just typed and can open its list. */
  readonly active: boolean
}

const triggerMatches = (doc: Node): TriggerMatch[] => {
  const text = doc.textBetween(textStart, textEnd(doc), null, objectCharacter)
  return triggers.flatMap(trigger =>
    Array.from(text.matchAll(trigger.pattern), ({ 0: found, index }) => ({
      trigger,
      from: index + textStart,
      text: found,
      active: false,
    })),
  )
}

/** Marks the transactions of our own pastes. */
export const pastedMeta = "plenk-os:pasted"

const isPastedTransaction = (change: Transaction): boolean =>
  Boolean(change.getMeta(pastedMeta)) || ["paste", "drop"].includes(change.getMeta("uiEvent"))

/** Follows the triggers through a change, until something comes between their characters. */
const followChange = (
  change: Transaction,
  before: readonly TriggerMatch[],
): readonly TriggerMatch[] => {
  const isPasted = isPastedTransaction(change)
  const kept = new Map<number, TriggerMatch>()
  for (const match of before) {
    const { length } = match.trigger
    const start = change.mapping.mapResult(match.from, 1)
    const end = change.mapping.mapResult(match.from + length, -1)
    const isWhole = !start.deleted && !end.deleted && end.pos - start.pos === length
    if (!isWhole) continue
    kept.set(start.pos, match)
  }
  return triggerMatches(change.doc).map(match => {
    const known = kept.get(match.from)
    const isNewActive = !(match.trigger.typedOnly && isPasted)
    return known?.text === match.text
      ? { ...known, from: match.from }
      : { ...match, active: isNewActive }
  })
}

const blank = /[ \u3000\u00a0]/

/** Whether a blank stands directly behind the trigger, and before the caret. */
const isBeforeBlank = ({ doc, selection }: Transaction, { trigger, from }: TriggerMatch) => {
  const behind = from + trigger.length
  return (
    trigger.endsAtBlank &&
    behind < selection.from &&
    blank.test(doc.textBetween(behind, behind + 1, null, objectCharacter))
  )
}

/** As the meta of a transaction, it has the position of the trigger that opens no list any more, or "all". */
const matchesKey = new PluginKey<readonly TriggerMatch[]>("triggers")

export const triggerTracker = new Plugin<readonly TriggerMatch[]>({
  key: matchesKey,
  state: {
    init: (_config, { doc }) => triggerMatches(doc),
    apply: (change, before) => {
      const dismissed: number | "all" | undefined = change.getMeta(matchesKey)
      if (dismissed === "all") return triggerMatches(change.doc)
      const matches = change.docChanged ? followChange(change, before) : before
      const isText = (match: TriggerMatch) =>
        match.active && (match.from === dismissed || isBeforeBlank(change, match))
      if (!matches.some(isText)) return matches
      return matches.map(match => (isText(match) ? { ...match, active: false } : match))
    },
  },
})

export const opensList = (state: EditorState, trigger: Trigger, position: number): boolean =>
  matchesKey
    .getState(state)
    ?.some(match => match.active && match.trigger === trigger && match.from === position) ?? false

/** Makes a trigger and the text behind it plain text, as long as the trigger stands. */
export const dismissTrigger = ({ state, dispatch }: EditorView, from: number): void =>
  dispatch(state.tr.setMeta(matchesKey, from))

/** For a text that the editor enters: its triggers open no lists. */
export const dismissTriggers = (change: Transaction): Transaction =>
  change.setMeta(matchesKey, "all")

// The text behind the triggers

export interface TypedQuery {
  /** The index of the trigger's first character. */
  readonly at: number
  /** The text behind the trigger. */
  readonly query: string
}

const queryReader =
  (...patterns: readonly RegExp[]) =>
  (text: string): TypedQuery | null => {
    for (const pattern of patterns) {
      const match = pattern.exec(text)
      if (match) return { at: text.length - match[0].length, query: match[1]! }
    }
    return null
  }

export const wikiQuery = queryReader(/(?:\[\[|【【)([^[\]【】\r\n\ufffc]*)$/)

/** "(( " is text, mostly a sad face, as "[[ " and "# " are text. */
export const blockQuery = queryReader(/\(\((?!\s)([^()\n\ufffc]*)$/)

/**
 * The longest text is that of the longest command, "Block reference" without its blank. In Chinese the key
 * of the slash types an ideographic comma.
 */
const readSlash = queryReader(/\/([^\s/\ufffc]{0,14})$/, /(?<!\S)、([^\s、\ufffc]{0,14})$/)

const addressStart = new RegExp(`[a-z]:/[^${addressStops}\ufffc]*$`, "i")

/** The text behind a slash. Those in addresses such as "https://example.com/text" don't count. */
export const slashQuery = (text: string): TypedQuery | null => {
  const found = readSlash(text)
  const isAddress = found && addressStart.test(text.slice(Math.max(0, found.at - 2000), found.at))
  return isAddress ? null : found
}

// Tags

const beforeTag =
  /[\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}(（[「『【〔《〈、，。：:；;“‘!！?？"'\ufffc-]$/u
const neverInTag = /[\r\n\ufffc。！？；!?;，,、：:“”‘’"'()（）[\]【】{}<>《》`|\\]/

/** The text behind a hash sign. It can have single blanks, as existing tags can. */
export const tagQuery = (text: string): TypedQuery | null => {
  const at = Math.max(text.lastIndexOf("#"), text.lastIndexOf("＃"))
  if (at < 0 || (at > 0 && !beforeTag.test(text.slice(Math.max(0, at - 2), at)))) return null
  const query = text.slice(at + 1)
  if (query.length > 60 || neverInTag.test(query)) return null
  return /^\s|\t|\s\s/.test(query) ? null : { at, query }
}

/** Whether the text is too long for a new tag. */
export const isLongForTag = (query: string): boolean =>
  /\s/.test(query) && (query.length > 40 || query.trim().split(/\s+/).length > 4)

/**
 * Whether a formula is open at the end of the text: the number of dollar signs is odd, and the last one
 * doesn't belong to a price.
 */
export const leavesFormulaOpen = (text: string): boolean => {
  const pieces = text.split(/(?<!\\)\$/)
  return pieces.length % 2 === 0 && /^[^\s\d]/.test(pieces.at(-1)!)
}

// Links that were typed to their end

interface TypedWikiLink {
  readonly at: number
  readonly title: string
  readonly label?: string
}

/** Replaces full-width brackets by usual ones, unless they are escaped. */
const withAsciiBrackets = (inside: string): string =>
  inside.replace(/\\([\s\S])|[【】]/g, (found, escaped?: string) => {
    if (escaped === undefined) return "["
    return /[【】]/.test(escaped) ? escaped : found
  })

/** The link whose closing brackets end the text. Only the last opening brackets can begin it. */
export const typedWikiLink = (text: string): TypedWikiLink | null => {
  const isWide = text.endsWith("】】")
  const at = text.lastIndexOf(isWide ? "【【" : "[[")
  if (at < 0) return null
  const written = isWide ? `[[${withAsciiBrackets(text.slice(at + 2, -2))}]]` : text.slice(at)
  const link = parseWikiLinkSyntax(written)
  if (link?.length !== written.length) return null
  const { title, label } = link
  return label === undefined ? { at, title } : { at, title, label }
}
