/**
 * A field for letters that are typed before the application is loaded. The page's first script makes it on
 * every page for writing, and the application takes it over. If the page ends before, the next one writes
 * its words into their note.
 */
import type { AccountRecord } from "#data/account/account.ts"
import { lastAccount } from "#data/account/lastAccount.ts"
import { safeSessionStorage, storedJson, storedText } from "#data/prefs/localValues.ts"
import { storeTextRecord, textRecordPrefix } from "#data/saving/textRecords.ts"
import { signInPath } from "#exchange/serverTerms.ts"
import type { EditingState } from "#model/store/outlineState.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { type HeldText, heldIn, makeHoldingField, plainTextOfHeld } from "./heldText.ts"

/** Its value is "pressed" once somebody has pressed the page. */
const mark = "data-first-field"
const keptAs = "data-kept-as"

/** The line that was edited when the page was hidden or closed. Browsers reload some pages by themselves. */
export interface WrittenLine {
  readonly objectId: string
  /** For a day's note, whose page can have another address. */
  readonly day: string | null
  readonly line: EditingState
  /** The open tabs, since the line can be in one. */
  readonly tabs: readonly (readonly [tabsId: string, tabId: string])[]
}

const readLine = (value: unknown): WrittenLine | null =>
  isRecord(value) && isRecord(value.line) && typeof value.line.pane === "string"
    ? (value as unknown as WrittenLine)
    : null

export const writtenLine = storedJson<WrittenLine | null>(
  "plenk-os:written-line",
  readLine,
  safeSessionStorage,
)

export const isTodaysAddress = (hash: string): boolean => /^(#\/?(journal\/?)?)?$/.test(hash)

/** Whether the page is a note or a day, or the path of a note, where one writes. */
export const isTextAddress = (hash: string): boolean =>
  isTodaysAddress(hash) || /^#\/(o|journal|path)\b/.test(hash)

/** Words that were typed in a page that ended before it knew their note. */
export interface FirstWords {
  readonly text: string
  /** The address at which they were typed. */
  readonly hash: string
  /** The time, since today's address means another note tomorrow. */
  readonly at: number
}

const lastUser = (): string | undefined => (lastAccount.read() as AccountRecord | null)?.user?.id

const newKey = (): string => textRecordPrefix + crypto.randomUUID()

/** Stores words for the next page, if this page can't write them into their note. Of pastes, it keeps the text. */
export const storeFirstWords = (held: HeldText, hash = "", key = newKey()): void => {
  const data: FirstWords = { hash, at: Date.now(), text: plainTextOfHeld(held) }
  storeTextRecord(key, lastUser(), data.text ? [{ kind: "firstWords", data }] : [])
}

/** Makes the field, in the page's first script. Another address gets a field of its own. */
export const makeFirstField = (): void => {
  const { hash, pathname } = location
  // Somebody who signs in writes a name first.
  if (!pathname.startsWith("/app/") || pathname === signInPath || !isTextAddress(hash)) return
  const field = makeHoldingField()
  field.setAttribute(mark, "")
  // Stored at each letter, since a page that is busy or loading isn't told when it closes.
  const key = newKey()
  field.addEventListener("input", () => storeFirstWords(heldIn(field), hash, key))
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
  if (!hasCoarsePointerOnly()) focus()
  /** Whether the application has taken the field over. It needs the lock until the page ends. */
  const isTaken = () => !field.hasAttribute(mark)
  const onPress = (event: Event) => {
    if (isTaken()) return
    event.preventDefault()
    field.setAttribute(mark, "pressed")
    focus()
  }
  const onAddress = () => {
    if (isTaken() || location.hash === hash) return
    listening.abort()
    field.remove()
    makeFirstField()
  }
  addEventListener("mousedown", onPress, { capture: true, signal })
  addEventListener("hashchange", onAddress, { signal })
}

const firstField = (): HTMLTextAreaElement | null => document.querySelector(`textarea[${mark}]`)

/** Whether the user has typed or pressed before the application was there. */
export const isFirstFieldUsed = (): boolean => {
  const field = firstField()
  return field !== null && (field.getAttribute(mark) === "pressed" || field.value !== "")
}

export const takeFirstField = (): HTMLTextAreaElement | null => {
  const field = firstField()
  field?.removeAttribute(mark)
  return field
}

/** Removes the stored words once they are in their note. */
export const forgetFirstWords = (field: HTMLTextAreaElement): void => {
  const key = field.getAttribute(keptAs)
  if (key) storedText(key).remove()
}

/** Removes the field and its words, in a page in which nobody writes. */
export const dropFirstField = (): void => {
  const field = takeFirstField()
  field?.remove()
  if (field) forgetFirstWords(field)
}
