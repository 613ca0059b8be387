/**
 * The characters that open a list at the caret: which of them were typed just now, and what follows
 * them. Every link and line break counts as one character, as it does in the document.
 */
import type { Node } from "prosemirror-model"
import { type EditorState, Plugin, PluginKey, type Transaction } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { addressStops, parseWikiLinkSyntax } from "#exchange/markdown/textScanners.ts"
import { objectCharacter } from "#model/content/contentText.ts"
import { textEnd, textStart } from "../surface/editorText.ts"

// Which were typed just now

interface Trigger {
  readonly pattern: RegExp
  readonly length: number
  /** Pasted or dropped, it opens nothing. */
  readonly typedOnly: boolean
  /** "[[ " and "# " are text, and stay so. */
  readonly endsAtBlank: boolean
}

/** Of any number of brackets the last two open the list. */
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

/** Of any number of parentheses the last two open the list. */
export const blockRefTrigger: Trigger = {
  pattern: /\((?=\()/g,
  length: 1,
  typedOnly: true,
  endsAtBlank: false,
}

/** A path that was pasted ends with a slash and a word too. */
export const slashTrigger: Trigger = {
  pattern: /[/、]/g,
  length: 1,
  typedOnly: true,
  endsAtBlank: false,
}

const triggers = [wikiLinkTrigger, tagTrigger, blockRefTrigger, slashTrigger]

interface TriggerMatch {
  readonly trigger: Trigger
  readonly from: number
  readonly text: string
  /** The user brought it here, so that it may open its list. */
  readonly active: boolean
  /** As far as Enter has left it and what follows as text: correcting that opens the list again. */
  readonly leftLength?: number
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

/** Set on the transactions of our own pastes. */
export const pastedMeta = "plenk-os:pasted"

const isPastedTransaction = (change: Transaction): boolean =>
  Boolean(change.getMeta(pastedMeta)) || ["paste", "drop"].includes(change.getMeta("uiEvent"))

const isCorrected = ({ from, leftLength }: TriggerMatch, { mapping }: Transaction): boolean => {
  if (leftLength === undefined) return false
  const end = mapping.mapResult(from + leftLength, -1)
  return end.deleted || end.pos - mapping.map(from) !== leftLength
}

/** What was there before stays as it is, as long as nothing has come between its characters. */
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
    const { leftLength, ...trigger } = match
    kept.set(start.pos, isCorrected(match, change) ? { ...trigger, active: true } : match)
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

/** A blank behind the caret belongs to the sentence that one writes into. */
const isBeforeBlank = ({ doc, selection }: Transaction, { trigger, from }: TriggerMatch) => {
  const behind = from + trigger.length
  return (
    trigger.endsAtBlank &&
    behind < selection.from &&
    blank.test(doc.textBetween(behind, behind + 1, null, objectCharacter))
  )
}

type Dismissed = Pick<TriggerMatch, "from" | "leftLength">

/** As the meta of a transaction it names the trigger that opens nothing any more, or "all". */
const matchesKey = new PluginKey<readonly TriggerMatch[]>("triggers")

export const triggerTracker = new Plugin<readonly TriggerMatch[]>({
  key: matchesKey,
  state: {
    init: (_config, { doc }) => triggerMatches(doc),
    apply: (change, before) => {
      const dismissed: Dismissed | "all" | undefined = change.getMeta(matchesKey)
      if (dismissed === "all") return triggerMatches(change.doc)
      const matches = change.docChanged ? followChange(change, before) : before
      const isText = (match: TriggerMatch) =>
        match.active && (match.from === dismissed?.from || isBeforeBlank(change, match))
      if (!matches.some(isText)) return matches
      return matches.map(match => {
        if (!isText(match)) return match
        return { ...match, active: false, ...(match.from === dismissed?.from && dismissed) }
      })
    },
  },
})

export const opensList = (state: EditorState, trigger: Trigger, position: number): boolean =>
  matchesKey
    .getState(state)
    ?.some(match => match.active && match.trigger === trigger && match.from === position) ?? false

/** What was typed is text from now on, as long as its trigger stands. */
export const dismissTrigger = ({ state, dispatch }: EditorView, from: number): void =>
  dispatch(state.tr.setMeta(matchesKey, { from } satisfies Dismissed))

/** As `dismissTrigger`, until the text between it and the caret is corrected. */
export const leaveAsText = ({ state, dispatch }: EditorView, from: number): void => {
  const leftLength = state.selection.from - from
  dispatch(state.tr.setMeta(matchesKey, { from, leftLength } satisfies Dismissed))
}

/** For a text that the editor comes to: what stands there already is text. */
export const dismissTriggers = (change: Transaction): Transaction =>
  change.setMeta(matchesKey, "all")

// What follows them

export interface TypedQuery {
  /** The index of the trigger's first character. */
  readonly at: number
  /** What was typed behind the trigger. */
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

/** "(( " is text, as are "[[ " and "# ": mostly a sad face. */
export const blockQuery = queryReader(/\(\((?!\s)([^()\n\ufffc]*)$/)

/**
 * As long as the longest name in the menu, "Block reference" without its blank. The ideographic comma is
 * what the key of the slash types in Chinese.
 */
const readSlash = queryReader(/\/([^\s/\ufffc]{0,14})$/, /(?<!\S)、([^\s、\ufffc]{0,14})$/)

const addressStart = new RegExp(`[a-z]:/[^${addressStops}\ufffc]*$`, "i")

/** The slashes of "https://example.com/text" belong to the address: Enter must not take them away. */
export const slashQuery = (text: string): TypedQuery | null => {
  const found = readSlash(text)
  const before = found && text.slice(Math.max(0, found.at - 2000), found.at)
  return before === null || addressStart.test(before) ? null : found
}

// Tags

const beforeTag =
  /[\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}(（[「『【〔《〈、，。：:；;“‘!！?？"'\ufffc-]$/u
const neverInTag = /[\r\n\ufffc。！？；!?;，,、：:“”‘’"'()（）[\]【】{}<>《》`|\\]/

/** A tag may have single blanks in its name; whether a text with blanks is one, the tags must tell. */
export const tagQuery = (text: string): TypedQuery | null => {
  const at = Math.max(text.lastIndexOf("#"), text.lastIndexOf("＃"))
  if (at < 0 || (at > 0 && !beforeTag.test(text.slice(Math.max(0, at - 2), at)))) return null
  const query = text.slice(at + 1)
  if (query.length > 60 || neverInTag.test(query)) return null
  return /^\s|\t|\s\s/.test(query) ? null : { at, query }
}

/** More than a tag's name would have, unless there is a tag that begins so. */
export const isLongForTag = (query: string): boolean =>
  /\s/.test(query) && (query.length > 40 || query.trim().split(/\s+/).length > 4)

/** An odd dollar sign leaves a formula open, unless it is that of a price. */
export const leavesFormulaOpen = (text: string): boolean => {
  const pieces = text.split(/(?<!\\)\$/)
  return pieces.length % 2 === 0 && /^[^\s\d]/.test(pieces.at(-1)!)
}

// Links that are typed to their end

interface TypedWikiLink {
  readonly at: number
  readonly title: string
  readonly label?: string
}

/** Full-width brackets are brackets here as well, unless they are escaped. */
const withAsciiBrackets = (inside: string): string =>
  inside.replace(/\\([\s\S])|[【】]/g, (found, escaped?: string) => {
    if (escaped === undefined) return "["
    return /[【】]/.test(escaped) ? escaped : found
  })

/**
 * The link whose closing brackets have just ended the text. Only the last opening ones can begin it,
 * since no link holds two of them in a row.
 */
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
