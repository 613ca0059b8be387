/** How texts that a page leaves lie in local storage, until the next page of their user finishes them. */
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { safeLocalStorage, storedText } from "../prefs/localValues.ts"

export type LeftKind = "newTask" | "taskLine" | "field" | "firstWords"

export interface LeftText {
  readonly kind: LeftKind
  /** Plain data: the next page has nothing else of it. */
  readonly data: unknown
}

export const leftPrefix = "plenk-os:left-texts:"

export const leftKeys = (): readonly string[] => {
  const storage = safeLocalStorage()
  const keys = Array.from({ length: storage?.length ?? 0 }, (_, index) => storage?.key(index) ?? "")
  return keys.filter(key => key.startsWith(leftPrefix))
}

interface LeftRecord {
  /** Missing when the server had yet to say who was signed in. */
  readonly user?: unknown
  readonly texts: readonly LeftText[]
}

export const readLeftRecord = (key: string): LeftRecord | null => {
  const left = parseJsonText(storedText(key).read())
  return isRecord(left) && Array.isArray(left.texts) ? (left as unknown as LeftRecord) : null
}

/** Before somebody signs in: they may not be theirs. */
export const dropNamelessTexts = (): void => {
  for (const key of leftKeys()) if (!readLeftRecord(key)?.user) storedText(key).remove()
}

/** With no texts it removes them. Answers whether they are stored. */
export const storeLeftTexts = (
  key: string,
  user: string | undefined,
  texts: readonly LeftText[],
): boolean => storedText(key).write(texts.length ? JSON.stringify({ user, texts }) : null)
