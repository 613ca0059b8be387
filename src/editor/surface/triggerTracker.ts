import type { Node } from "prosemirror-model"
import type { Transaction } from "prosemirror-state"
import { objectCharacter } from "#model/content/contentText.ts"
import { textEnd, textStart } from "./editorText.ts"

/** A place of the text with the characters that can open a menu. */
interface TriggerMatch {
  readonly from: number
  readonly text: string
  /** The user brought it here, so that it may open its menu. */
  readonly active: boolean
}

/** Set on the transactions of our own pastes. */
export const pastedMeta = "plenk-os:pasted"

const isPastedTransaction = (transaction: Transaction): boolean =>
  Boolean(transaction.getMeta(pastedMeta)) ||
  ["paste", "drop"].includes(transaction.getMeta("uiEvent"))

/** The text of the document in which every character is one position, beginning at 1. */
const documentText = (doc: Node): string =>
  doc.textBetween(textStart, textEnd(doc), null, objectCharacter)

/** The pattern must be global. */
const triggerMatches = (doc: Node, pattern: RegExp): TriggerMatch[] =>
  [...documentText(doc).matchAll(pattern)].map(({ 0: text, index }) => ({
    from: index + 1,
    text,
    active: false,
  }))

const blanks = new Set([" ", "\u3000", "\u00a0"])

/**
 * Remembers where a trigger stands in the text of the editor, so that only one that was typed just
 * now opens a menu, and none that was there before or was dismissed.
 */
export class TriggerTracker {
  readonly #pattern: RegExp
  readonly #width: number
  readonly #typedOnly: boolean
  #matches: readonly TriggerMatch[] = []

  /** With `typedOnly`, a trigger that is pasted or dropped opens nothing. */
  constructor(pattern: RegExp, width: number, typedOnly: boolean) {
    this.#pattern = pattern
    this.#width = width
    this.#typedOnly = typedOnly
  }

  reset(doc: Node): void {
    this.#matches = triggerMatches(doc, this.#pattern)
  }

  apply(transaction: Transaction): void {
    if (!transaction.docChanged) return
    const found = triggerMatches(transaction.doc, this.#pattern)
    if (!found.length && !this.#matches.length) return
    const kept = new Map<number, TriggerMatch>()
    for (const match of this.#matches) {
      const start = transaction.mapping.mapResult(match.from, 1)
      const end = transaction.mapping.mapResult(match.from + this.#width, -1)
      const isWhole = !start.deleted && !end.deleted && end.pos - start.pos === this.#width
      if (isWhole) kept.set(start.pos, match)
    }
    const isNewActive = !(this.#typedOnly && isPastedTransaction(transaction))
    this.#matches = found.map(match => {
      const known = kept.get(match.from)
      return { ...match, active: known?.text === match.text ? known.active : isNewActive }
    })
  }

  /** The trigger at the position opens nothing any more. */
  cancel(position: number): void {
    this.#cancelWhere(({ from }) => from === position)
  }

  /** "[[ " and "# " are text. A blank behind the caret belongs to the sentence that one writes into. */
  cancelLeadingSpaces(doc: Node, caret: number): void {
    if (!this.#matches.some(({ active }) => active)) return
    const text = documentText(doc).slice(0, caret - 1)
    this.#cancelWhere(({ from }) => blanks.has(text[from - 1 + this.#width] ?? ""))
  }

  allows(position: number): boolean {
    return this.#matches.some(({ from, active }) => active && from === position)
  }

  #cancelWhere(goes: (match: TriggerMatch) => boolean): void {
    this.#matches = this.#matches.map(match =>
      match.active && goes(match) ? { ...match, active: false } : match,
    )
  }
}

/** Of any number of brackets the last two open the list. */
export const wikiLinkTrigger = new TriggerTracker(/\[\[(?!\[)|【【(?!【)/g, 2, false)

export const tagTrigger = new TriggerTracker(/[#＃]/g, 1, true)

/** Of any number of parentheses the last two open the list. */
export const blockRefTrigger = new TriggerTracker(/\((?=\()/g, 1, true)

/** A path that was pasted ends with a slash and a word too. */
export const slashTrigger = new TriggerTracker(/[/、]/g, 1, true)

export const allTriggers = [wikiLinkTrigger, tagTrigger, blockRefTrigger, slashTrigger]
