import { isRecord } from "#shared/lib/isRecord.ts"
import type { PersistentMap } from "#shared/lib/persistentMap.ts"
import type { BlockTree } from "../blocks/block.ts"

/** A note, a task, a tag or any other thing of the user's, without its text: that is in `BlockTree`s. */
export interface ObjectRecord {
  readonly id: string
  readonly title: string
  /** A built-in class id or the id of a custom class. */
  readonly objectClassId: string
  /** Values by property id, beside the system keys of `SystemProperties`. */
  readonly properties: ObjectProperties
  readonly createdAt: number
  readonly lastUpdated: number
  /** Present only while the object is in the trash. */
  readonly deletedAt?: number
}

interface SystemProperties {
  readonly aliases?: readonly string[]
  readonly tags?: readonly string[]
  /** Days on which the object was iterated, as YYYY-MM-DD. */
  readonly iteration?: readonly string[]
  readonly description?: string
  readonly icon?: string
  readonly cover?: unknown
  /** The day of a journal day. */
  readonly date?: string
  /** The key of a period object, such as `w2609`. */
  readonly period?: string
  readonly templateFor?: string
  /** Another object with which this object may be merged. */
  readonly mergeCandidate?: string
  /** Last known titles of linked objects that are gone. */
  readonly missingLinks?: Readonly<Record<string, string>>
  /** The day from which a repeating task counts, however often it is put off. */
  readonly seriesStart?: string
  readonly zevrinBanner?: string
  readonly database?: unknown
  readonly layout?: string
  /** Marks a tag that was a folder in another application. Exports write its notes into such a folder. */
  readonly folder?: boolean
}

export type ObjectProperties = SystemProperties & Readonly<Record<string, unknown>>

const isText = (value: unknown): boolean => typeof value === "string"

/** What the values of system properties must be. Code that reads them doesn't check again. */
const soundValues: ReadonlyMap<string, (value: unknown) => boolean> = new Map([
  ["aliases", Array.isArray],
  ["tags", Array.isArray],
  ["iteration", Array.isArray],
  ["description", isText],
  ["date", isText],
  ["period", isText],
  ["templateFor", isText],
  ["mergeCandidate", isText],
  ["missingLinks", value => isRecord(value) && Object.values(value).every(isText)],
  ["seriesStart", isText],
  ["zevrinBanner", isText],
  ["layout", isText],
  ["folder", value => typeof value === "boolean"],
])

/**
 * Removes values of the wrong kind, which an altered package may contain. Returns the
 * same record if there are none.
 */
export const soundProperties = (properties: ObjectProperties): ObjectProperties => {
  const isSound = ([key, value]: readonly [string, unknown]) =>
    soundValues.get(key)?.(value) ?? true
  const entries = Object.entries(properties)
  return entries.every(isSound) ? properties : Object.fromEntries(entries.filter(isSound))
}

/** Whether the object isn't in the trash. Trashed objects don't count for names, links and merges. */
export const isLive = (object: Pick<ObjectRecord, "deletedAt">): boolean => object.deletedAt == null

/** Loaded data at one moment, on which merges and conversions are computed. */
export interface StoreSnapshot {
  readonly objects: PersistentMap<ObjectRecord>
  /** The outlines by their `treeKey`. */
  readonly trees: ReadonlyMap<string, BlockTree>
  /** Merged objects by their old id; absent, like the favourites, when a change leaves them alone. */
  readonly redirects?: PersistentMap<string>
  readonly favorites?: readonly string[]
}

/** Whether the object was changed after it was made. */
export const isTouched = ({
  createdAt,
  lastUpdated,
}: Pick<ObjectRecord, "createdAt" | "lastUpdated">): boolean => lastUpdated > createdAt

/**
 * Devices that were offline may each have made a note of the same day or period. All of them have to
 * show the same one, and never an empty one in the place of one with text.
 */
export const chooseDatedNote = (a: ObjectRecord, b: ObjectRecord): ObjectRecord => {
  if (isTouched(a) !== isTouched(b)) return isTouched(a) ? a : b
  if (a.createdAt !== b.createdAt) return a.createdAt < b.createdAt ? a : b
  return a.id < b.id ? a : b
}
