/** Completes the names of emoji behind a colon, for fields with plain text. */
import { type ReactNode, useEffect, useRef, useState } from "react"
import { flushSync } from "react-dom"
import { pushRecentEmoji, readRecentEmoji } from "#data/prefs/recentChoices.ts"
import {
  cachedEmojiList,
  type EmojiEntry,
  emojiQueryAtEnd,
  loadEmojiData,
  replaceEmojiQuery,
  searchEmoji,
} from "#editor/emoji/emojiLookup.ts"
import { highlightedRow } from "#editor/menus/highlightedRow.ts"
import { currentLanguage } from "#model/i18n/translate.ts"
import { useChosenRow } from "#shared/controls/chosenRow.ts"
import { arrowDirection, onKeyLayer, wrapIndex } from "#shared/lib/keyLayers.ts"

type Field = HTMLInputElement | HTMLTextAreaElement

interface Choice {
  readonly field: Field
  readonly query: string
  readonly list: readonly EmojiEntry[]
  readonly index: number
}

interface EmojiCompletion {
  readonly isOpen: () => boolean
  /** Must be called after every change of the text or the caret. */
  readonly update: (field: Field) => void
  readonly close: () => void
  /** The list of emoji, to be put below the field. */
  readonly list: ReactNode
}

const queryOf = ({ value, selectionStart, selectionEnd }: Field): string | null =>
  selectionStart === selectionEnd ? emojiQueryAtEnd(value.slice(0, selectionStart ?? 0)) : null

/** Inserts an emoji. The browser does that if it can, since the user can then undo it. */
const insert = ({ field, query }: Choice, emoji: string, edit: (text: string) => void): void => {
  const caret = field.selectionStart ?? 0
  const next = replaceEmojiQuery(field.value, caret, query, emoji)
  if (next.value === field.value) return
  field.setSelectionRange(caret - query.length - 1, caret)
  if (document.execCommand?.("insertText", false, emoji)) return
  flushSync(() => edit(next.value))
  field.setSelectionRange(next.caret, next.caret)
}

export const useEmojiCompletion = (edit: (text: string) => void): EmojiCompletion => {
  const [choice, setChoice] = useState<Choice | null>(null)
  const latest = useRef<Choice | null>(null)
  const change = (next: Choice | null) => {
    latest.current = next
    setChoice(next)
  }

  const choose = (emoji: string) => {
    const chosen = latest.current
    change(null)
    if (!chosen) return
    pushRecentEmoji(emoji)
    insert(chosen, emoji, edit)
  }

  const update = (field: Field) => {
    const query = queryOf(field)
    if (query === null) return change(null)
    if (query === latest.current?.query) return
    const entries = cachedEmojiList(currentLanguage())
    if (entries) {
      const list = searchEmoji(entries, query, readRecentEmoji())
      const rows = list.map(entry => ({ kind: "emoji", ...entry }) as const)
      const before = field.value.slice(0, (field.selectionStart ?? 0) - query.length - 1)
      const index = highlightedRow(rows, query, before)
      return change(list.length ? { field, query, list, index } : null)
    }
    const lookAgain = () => {
      if (document.activeElement === field && queryOf(field) === query) update(field)
    }
    // If the names can't be loaded, the text stays. The next colon tries again.
    loadEmojiData(currentLanguage()).then(lookAgain, () => {})
  }

  const press = (event: KeyboardEvent) => {
    const open = latest.current
    const { key } = event
    const direction = arrowDirection(key)
    if (!open || (!direction && !["Enter", "Tab", "Escape"].includes(key))) return
    const chosen = open.list[open.index]
    // Without a chosen row they do what they always do.
    if (["Enter", "Tab"].includes(key) && !chosen) return change(null)
    event.preventDefault()
    event.stopPropagation()
    if (direction) {
      change({ ...open, index: wrapIndex(open.index, direction, open.list.length) })
    } else if (key === "Escape" || !chosen) change(null)
    else choose(chosen.emoji)
  }
  const pressed = useRef(press)
  pressed.current = press
  const isOpen = choice !== null
  // Before other layers, since a dialog around the field would close with the same key.
  useEffect(
    () => (isOpen ? onKeyLayer("first", event => pressed.current(event)) : undefined),
    [isOpen],
  )

  const popup = useRef<HTMLSpanElement>(null)
  useChosenRow(popup)
  const list = choice && (
    <span
      ref={popup}
      role="listbox"
      aria-label=":"
      className="floating absolute start-0 top-full mt-1 block w-64 p-1.25 font-normal tracking-normal text-foreground"
      onMouseDown={event => event.preventDefault()}
    >
      {choice.list.map(({ emoji, label }, index) => (
        // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/useFocusableInteractive: The field has the focus and the keys.
        <span
          key={emoji}
          role="option"
          aria-selected={index === choice.index}
          className="menu-row not-aria-selected:hover:bg-accent/50"
          onClick={() => choose(emoji)}
        >
          <span aria-hidden>{emoji}</span>
          <span className="truncate">{label}</span>
        </span>
      ))}
    </span>
  )
  return { isOpen: () => latest.current !== null, update, close: () => change(null), list }
}
