/**
 * A field for letters that are typed before the application is loaded. The page's first script makes it,
 * and the application takes it over. If the page ends before, its words are stored: after a reload they
 * are in the field again, and those of a closed tab are written by the next page.
 */
import type { AccountRecord } from "#data/account/account.ts"
import { lastAccount } from "#data/account/lastAccount.ts"
import { safeSessionStorage, storedJson, storedText } from "#data/prefs/localValues.ts"
import { readTextRecord, storeTextRecord, textRecordPrefix } from "#data/saving/textRecords.ts"
import { signInPath } from "#exchange/serverTerms.ts"
import type { EditingState } from "#model/store/outlineState.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { type HeldText, heldIn, makeHoldingField, plainTextOfHeld } from "./heldText.ts"

const mark = "data-first-field"
const keptAs = "data-kept-as"

/** The line that was edited when the page was hidden or closed. Browsers reload some pages by themselves. */
export interface WrittenLine {
  readonly address: string
  readonly objectId: string
  readonly pane: string
  readonly line: Pick<EditingState, "id" | "cell">
  readonly caret: number | "end"
  /** The open tabs, since the line can be in one. */
  readonly tabs?: readonly (readonly [tabsId: string, tabId: string])[]
}

const readLine = (value: unknown): WrittenLine | null =>
  isRecord(value) && typeof value.address === "string" && isRecord(value.line)
    ? (value as unknown as WrittenLine)
    : null

export const writtenLine = storedJson<WrittenLine | null>(
  "plenk-os:written-line",
  readLine,
  safeSessionStorage,
)

export const isTodaysAddress = (hash: string): boolean => /^(#\/?(journal\/?)?)?$/.test(hash)

const isNotesAddress = (hash: string): boolean => /^#\/(o|journal)\/./.test(hash)

export const isTextAddress = (hash: string): boolean =>
  isTodaysAddress(hash) || isNotesAddress(hash)

/** Words that were typed in a page that ended before it knew their note. */
export interface FirstWords {
  readonly text: string
  /** The address at which they were typed. */
  readonly hash: string
  /** The time, since today's address means another note tomorrow. */
  readonly at: number
}

interface TabWords extends FirstWords {
  /** The key under which other tabs find the same words. Null if there was no room to store them. */
  readonly left: string | null
}

const tabWords = storedJson<TabWords | null>(
  "plenk-os:first-words",
  value => (isRecord(value) ? (value as unknown as TabWords) : null),
  safeSessionStorage,
)

const lastUser = (): string | undefined => (lastAccount.read() as AccountRecord | null)?.user?.id

const newKey = (): string => textRecordPrefix + crypto.randomUUID()

/** Stores words for the next page, if this page can't write them into their note. Of pastes, it keeps the text. */
export const storeFirstWords = (held: HeldText, hash = "", key = newKey()): void => {
  const words: FirstWords = { hash, at: Date.now(), text: plainTextOfHeld(held) }
  const texts = words.text ? [{ kind: "firstWords", data: words } as const] : []
  const isKept = storeTextRecord(key, lastUser(), texts)
  tabWords.write({ ...words, left: isKept ? key : null })
}

const isForPlace = (words: FirstWords, hash: string): boolean =>
  isTodaysAddress(hash)
    ? isTodaysAddress(words.hash) && new Date(words.at).toDateString() === new Date().toDateString()
    : words.hash === hash

/** The words for this address. None if another tab has written them or they belong to another account. */
const takeFirstWords = (hash: string): string | undefined => {
  const words = tabWords.read()
  if (!words || !isForPlace(words, hash)) return
  tabWords.remove()
  const { text } = words
  if (!words.left) return text
  const kept = readTextRecord(words.left)
  if (!kept || (kept.user ?? lastUser()) !== lastUser()) return
  storedText(words.left).remove()
  return text
}

/**
 * Makes the field, in the page's first script. Until the application is loaded, all presses lead to it.
 * Its words belong to the address: another address gets a field of its own.
 */
export const makeFirstField = (): void => {
  const { hash, pathname } = location
  const isForWriting = writtenLine.read()?.address === hash || isTodaysAddress(hash)
  const isPhone = hasCoarsePointerOnly()
  // Other notes may only be read, so there a press must ask for the field, and not with a finger.
  const isUseful = isForWriting || (isNotesAddress(hash) && !isPhone)
  // Somebody who signs in writes a name first.
  if (!pathname.startsWith("/app/") || pathname === signInPath || !isUseful) return
  const field = makeHoldingField(takeFirstWords(hash))
  field.setAttribute(mark, "")
  // Stored at each letter, since a page that is busy or loading isn't told when it closes.
  const key = newKey()
  const keep = () => storeFirstWords(heldIn(field), hash, key)
  if (field.value) keep()
  field.addEventListener("input", keep)
  field.setAttribute(keptAs, key)
  const listening = new AbortController()
  const { signal } = listening
  const ended = new Promise(resolve => signal.addEventListener("abort", resolve))
  // Tells all pages that the words still have a field that will write them.
  void navigator.locks?.request(key, () => ended)
  // The page has no body yet.
  document.documentElement.append(field)
  const focus = () => field.focus({ preventScroll: true })
  // A phone would show its keyboard to somebody who only reads.
  if (isForWriting && !isPhone) focus()
  /** Whether the application has taken the field over. It needs the lock until the page ends. */
  const isTaken = () => !field.hasAttribute(mark)
  const onPress = (event: Event) => {
    if (isTaken()) return
    event.preventDefault()
    focus()
  }
  const onAddress = () => {
    if (isTaken()) return
    listening.abort()
    field.remove()
    makeFirstField()
  }
  addEventListener("mousedown", onPress, { capture: true, signal })
  addEventListener("hashchange", onAddress, { signal })
}

const firstField = (): HTMLTextAreaElement | null => document.querySelector(`textarea[${mark}]`)

export const isFirstFieldUsed = (): boolean => {
  const field = firstField()
  return field !== null && (field === document.activeElement || field.value !== "")
}

export const takeFirstField = (): HTMLTextAreaElement | null => {
  const field = firstField()
  field?.removeAttribute(mark)
  return field
}

/** Removes the stored words once they are in their note. */
export const forgetFirstWords = (field: HTMLTextAreaElement): void => {
  const key = field.getAttribute(keptAs)
  if (!key) return
  storedText(key).remove()
  if ((tabWords.read()?.left ?? key) === key) tabWords.remove()
}

/** Removes the field, for pages in which nobody writes. */
export const dropFirstField = (): void => {
  const field = takeFirstField()
  field?.remove()
  if (field) forgetFirstWords(field)
}

/** Leaves the stored words for their owner, in a page that can't open the notes. */
export const leaveFirstWords = (): void => {
  takeFirstField()?.remove()
  if (!tabWords.read()?.left) tabWords.remove()
}
