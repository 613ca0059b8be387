/*
 * Rebuilds nested arrays and records with the ids that a lookup gives, in keys as well as values.
 */
import { isRecord } from "#shared/lib/isRecord.ts"

const uuid = /[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}/gi

export type FindId = (id: string) => string | undefined

/** Replaces ids everywhere except in written text. */
export const withNewIds = (value: unknown, idOf: FindId): unknown => {
  // The whole text is looked up first, so ids of other forms than UUIDs are found too.
  const renew = (text: string): string => idOf(text) ?? text.replace(uuid, id => idOf(id) ?? id)
  if (typeof value === "string") return renew(value)
  if (Array.isArray(value)) return value.map(item => withNewIds(item, idOf))
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      renew(key),
      key === "text" ? item : withNewIds(item, idOf),
    ]),
  )
}
