/**
 * The page has a field for what is typed before the application is there: a script of the page's own makes
 * it with the first paint, and the application takes it over. Over a reload its words are kept.
 */
import { safeSessionStorage, storedJson, storedText } from "#data/prefs/localValues.ts"
import type { EditingState } from "#model/store/outlineState.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"

const mark = "data-first-field"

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

/** Those for today, or for the note at another address. */
const wordsFor = (hash: string) =>
  storedText(`plenk-os:first-words${isTodaysAddress(hash) ? "" : hash}`, safeSessionStorage)

const composing = "data-composing"

/** Takes letters out of sight. It knows of an input method that began before the application was there. */
export const makeHiddenField = (): HTMLTextAreaElement => {
  const field = document.createElement("textarea")
  field.addEventListener("compositionstart", () => field.setAttribute(composing, ""))
  field.addEventListener("compositionend", () => field.removeAttribute(composing))
  return field
}

export const isComposingIn = (field: HTMLTextAreaElement): boolean => field.hasAttribute(composing)

/** For the page's first script. Until the application comes, every press is for this field. */
export const makeFirstField = (): void => {
  const { hash, pathname } = location
  const isForWriting = writtenLine.read()?.address === hash || isTodaysAddress(hash)
  const isPhone = hasCoarsePointerOnly()
  // Of other notes one may just want to read: there a press tells, though not that of a finger.
  const isUseful = isForWriting || (isNotesAddress(hash) && !isPhone)
  if (!pathname.startsWith("/app/") || !isUseful) return
  const words = wordsFor(hash)
  const field = makeHiddenField()
  field.setAttribute(mark, "")
  field.style.cssText = "position: fixed; top: 0; left: 0; opacity: 0; font-size: 16px"
  field.value = words.read() ?? ""
  words.write(null)
  document.body.append(field)
  const focus = () => field.focus({ preventScroll: true })
  // A phone would show its keyboard to who only reads.
  if (isForWriting && !isPhone) focus()
  const listening = new AbortController()
  const { signal } = listening
  const onPress = (event: Event) => {
    if (!field.hasAttribute(mark)) return listening.abort()
    event.preventDefault()
    focus()
  }
  addEventListener("mousedown", onPress, { capture: true, signal })
  const keep = () => {
    if (field.hasAttribute(mark)) words.write(field.value)
  }
  addEventListener("pagehide", keep, { signal })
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

/** For the next page, where this one can't write them into its note. */
export const keepFirstWords = (text: string, hash = ""): void => {
  wordsFor(hash).write(text)
}

/** For a page on which nobody writes. */
export const dropFirstField = (): void => {
  const field = takeFirstField()
  field?.remove()
  if (field?.value) keepFirstWords(field.value, location.hash)
}
