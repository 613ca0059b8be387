/**
 * The page has a field for what is typed before the application is there: a script of the page's own makes
 * it with the first paint, and the application takes it over. Words of a page that ends before that are
 * kept: after a reload they stand in the field again, and those of a closed tab any next page writes.
 */
import type { AccountRecord } from "#data/account/account.ts"
import { lastAccount } from "#data/account/lastAccount.ts"
import { safeSessionStorage, storedJson, storedText } from "#data/prefs/localValues.ts"
import { readTextRecord, storeTextRecord, textRecordPrefix } from "#data/saving/textRecords.ts"
import { signInPath } from "#exchange/serverTerms.ts"
import type { EditingState } from "#model/store/outlineState.ts"
import { makeHiddenField } from "#shared/lib/hiddenField.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"

const mark = "data-first-field"
const keptAs = "data-kept-as"

/** The line that was written in when the page was hidden or closed: browsers load pages anew by themselves. */
export interface WrittenLine {
  readonly address: string
  readonly objectId: string
  readonly pane: string
  readonly line: Pick<EditingState, "id" | "cell">
  readonly caret: number | "end"
  /** Those that are open: the line may stand in one. */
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

/** What was typed in a page that ended before it knew the note. */
export interface FirstWords {
  /** Where it was typed. */
  readonly hash: string
  /** When, as today's address is another note's tomorrow. */
  readonly at: number
  readonly text: string
}

interface TabWords extends FirstWords {
  /** Where other tabs find the same words; null when there is no room for them. */
  readonly left: string | null
}

const tabWords = storedJson<TabWords | null>(
  "plenk-os:first-words",
  value => (isRecord(value) ? (value as unknown as TabWords) : null),
  safeSessionStorage,
)

const lastUser = (): string | undefined => (lastAccount.read() as AccountRecord | null)?.user?.id

const newKey = (): string => textRecordPrefix + crypto.randomUUID()

/** For the next page, where this one can't write them into its note. */
export const keepFirstWords = (text: string, hash = "", key = newKey()): void => {
  const words: FirstWords = { hash, at: Date.now(), text }
  const texts = text ? [{ kind: "firstWords", data: words } as const] : []
  const isLeft = storeTextRecord(key, lastUser(), texts)
  tabWords.write({ ...words, left: isLeft ? key : null })
}

const isForPlace = (words: FirstWords, hash: string): boolean =>
  isTodaysAddress(hash)
    ? isTodaysAddress(words.hash) && new Date(words.at).toDateString() === new Date().toDateString()
    : words.hash === hash

/** Not those that another tab has written by now, or of somebody else. */
const takeFirstWords = (hash: string): string => {
  const words = tabWords.read()
  if (!words || !isForPlace(words, hash)) return ""
  tabWords.remove()
  if (!words.left) return words.text
  const left = readTextRecord(words.left)
  if (!left || (left.user ?? lastUser()) !== lastUser()) return ""
  storedText(words.left).remove()
  return words.text
}

/**
 * For the page's first script. Until the application comes, every press is for this field. Its words are
 * those of the address: whoever goes to another one before that finds a field of its own there.
 */
export const makeFirstField = (): void => {
  const { hash, pathname } = location
  const isForWriting = writtenLine.read()?.address === hash || isTodaysAddress(hash)
  const isPhone = hasCoarsePointerOnly()
  // Of other notes one may just want to read: there a press tells, though not that of a finger.
  const isUseful = isForWriting || (isNotesAddress(hash) && !isPhone)
  // Whoever signs in writes a name first.
  if (!pathname.startsWith("/app/") || pathname === signInPath || !isUseful) return
  const field = makeHiddenField()
  field.setAttribute(mark, "")
  field.value = takeFirstWords(hash)
  // With each letter: a page that is closed while it is busy, or still loads, hears nothing of its end.
  const key = newKey()
  const keep = () => keepFirstWords(field.value, hash, key)
  if (field.value) keep()
  field.addEventListener("input", keep)
  field.setAttribute(keptAs, key)
  const listening = new AbortController()
  const { signal } = listening
  const left = new Promise(resolve => signal.addEventListener("abort", resolve))
  // Tells all pages, this one too, that the words have still a field that will write them.
  void navigator.locks?.request(key, () => left)
  // There is no body yet.
  document.documentElement.append(field)
  const focus = () => field.focus({ preventScroll: true })
  // A phone would show its keyboard to who only reads.
  if (isForWriting && !isPhone) focus()
  /** The application has taken the field over, and needs the lock to the end of the page. */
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

/** Once they have found their place. */
export const forgetFirstWords = (field: HTMLTextAreaElement): void => {
  const key = field.getAttribute(keptAs)
  if (!key) return
  storedText(key).remove()
  if ((tabWords.read()?.left ?? key) === key) tabWords.remove()
}

/** For a page on which nobody writes. */
export const dropFirstField = (): void => {
  const field = takeFirstField()
  field?.remove()
  if (field) forgetFirstWords(field)
}

/** For a page that can't open the notes: what was typed waits for its owner, whoever signs in next. */
export const leaveFirstWords = (): void => {
  takeFirstField()?.remove()
  if (!tabWords.read()?.left) tabWords.remove()
}
