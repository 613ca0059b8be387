/**
 * The records of unfinished texts in local storage. The next page of the same user finishes the
 * texts.
 */
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { safeLocalStorage, storedText } from "../prefs/localValues.ts"

/** Pages of builds before 3 January 2027 have left a "typedText". */
export type UnfinishedKind = "newTask" | "taskLine" | "field" | "firstWords" | "typedText"

export interface UnfinishedText {
  readonly kind: UnfinishedKind
  /** Plain data with all that the next page needs. */
  readonly data: unknown
}

export const textRecordPrefix = "plenk-os:left-texts:"

export const textRecordKeys = (): readonly string[] => {
  const storage = safeLocalStorage()
  const keys = Array.from({ length: storage?.length ?? 0 }, (_, index) => storage?.key(index) ?? "")
  return keys.filter(key => key.startsWith(textRecordPrefix))
}

interface TextRecord {
  /** Missing if the text was written before the user was known. */
  readonly user?: unknown
  readonly texts: readonly UnfinishedText[]
}

export const readTextRecord = (key: string): TextRecord | null => {
  const record = parseJsonText(storedText(key).read())
  return isRecord(record) && Array.isArray(record.texts) ? (record as unknown as TextRecord) : null
}

/** Called before somebody signs in, who may not be the writer of these texts. */
export const dropTextsWithoutUser = (): void => {
  for (const key of textRecordKeys()) if (!readTextRecord(key)?.user) storedText(key).remove()
}

/** Removes the record if there are no texts. Returns whether local storage could be written. */
export const storeTextRecord = (
  key: string,
  user: string | undefined,
  texts: readonly UnfinishedText[],
): boolean => storedText(key).write(texts.length ? JSON.stringify({ user, texts }) : null)
