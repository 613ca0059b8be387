/**
 * The write journal. Every write of the data store is recorded in local storage until the database has
 * it, so that the next page can finish the writes of a page that was closed too early.
 */
import { isRecord } from "#shared/lib/isRecord.ts"
import { pageId } from "#shared/lib/pageId.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { currentAccount } from "../account/account.ts"
import { safeLocalStorage } from "../prefs/localValues.ts"
import { currentUserId } from "../sync/syncDatabase.ts"
import { holdWriting, setHindrance } from "./writingPages.ts"

/** One call of an operation of the data store. */
export interface RequestRecord {
  readonly name: string
  readonly args: object
}

export interface RecordedWrite {
  readonly id: string
  /** Called when the write is in the database, or has failed and the caller knows that. */
  readonly forget: () => void
}

/** A write of this page. */
export interface OwnWrite extends RecordedWrite {
  /** Whether another tab has found the record and finished the write. */
  readonly isTaken: () => boolean
  /**
   * Leaves the record to the next page, though this one shows the write as done. False if there is no
   * space for it.
   */
  readonly leave: () => boolean
}

/** A write that another page has recorded and not finished. */
export interface UnfinishedWrite extends RecordedWrite, RequestRecord {
  readonly page: string
  /** When the page asked for the write, in epoch milliseconds. */
  readonly at: number
}

const prefix = "plenk-os:write:"
let count = 0

/** The other page that has recorded a write under this key; null for every other key. */
export const otherPageOfWrite = (key: string): string | null => {
  const page = key.startsWith(prefix) ? key.slice(prefix.length).split(":", 1)[0]! : pageId
  return page === pageId ? null : page
}

let isFrozen = false

/** For a page that can't write any more: its records stay for the next page. */
export const keepRecordedWrites = (): void => {
  isFrozen = true
  setHindrance("isInMemory", true)
  setPageHidden(true)
  endWaits()
}

/** Calls the arguments that are functions, which the queue would only do when the write's turn comes. */
const plainArgs = (args: object): object =>
  Object.fromEntries(
    Object.entries(args).map(([name, value]) => [
      name,
      typeof value === "function" ? value() : value,
    ]),
  )

const attempt = (work: () => unknown): boolean => {
  try {
    work()
    return true
  } catch {
    // Local storage may be full or switched off. The write itself goes on.
    return false
  }
}

/** Functions that record a write once the page is hidden, by the id of the write. */
const unrecorded = new Map<string, () => void>()
let isHidden = false

/**
 * Whether so many blocks are only recorded once the page is hidden, as it may end then. To record
 * thousands takes a tenth of a second, which would be felt in typing.
 */
export const areTooMany = (blocks: number): boolean => blocks > 200 && !isHidden

const isLarge = (args: object): boolean =>
  Object.values(args).some(value => Array.isArray(value) && areTooMany(value.length))

export const setPageHidden = (isNowHidden: boolean): void => {
  isHidden = isNowHidden
  if (isNowHidden) for (const record of unrecorded.values()) record()
  else endWaits()
}

let waits: (() => void)[] = []

const endWaits = (): void => {
  for (const end of waits) end()
  waits = []
}

/** Resolves when the page is visible, which may never be again. Its records stay until then. */
export const pageInSight = (): Promise<void> =>
  new Promise(resolve => {
    if (isHidden && !isFrozen) waits.push(resolve)
    else resolve()
  })

/** The ids of writes under way for which local storage had no space. */
const unkept = new Set<string>()

/** Whether the next page could finish all writes of this one. */
export const areWritesRecorded = (): boolean => {
  for (const record of unrecorded.values()) record()
  return unkept.size === 0
}

/** Until the database is open, the user's id is only known from the account. */
const writerId = (): string => currentUserId() || (currentAccount()?.user.id ?? "")

/** `at` is given for a write that comes before others which are recorded already. */
export const recordWrite = ({ name, args }: RequestRecord, at = Date.now()): OwnWrite => {
  holdWriting()
  const id = `${pageId}:${++count}`
  const storage = safeLocalStorage()
  const about = { userId: writerId(), at, count, name }
  let isKept = false
  const record = () => {
    unrecorded.delete(id)
    const text = JSON.stringify({ ...about, args: plainArgs(args) })
    isKept = attempt(() => storage!.setItem(prefix + id, text))
    if (isKept) unkept.delete(id)
    else unkept.add(id)
  }
  if (isLarge(args)) unrecorded.set(id, record)
  else record()
  return {
    id,
    isTaken: () => isKept && storage?.getItem(prefix + id) === null,
    leave: () => {
      record()
      // The user who clears the site's data also deletes this record, perhaps a moment later. So the
      // write is recorded again when the page is hidden.
      unrecorded.set(id, record)
      return isKept
    },
    forget: () => {
      if (isFrozen) return
      isKept = false
      unrecorded.delete(id)
      unkept.delete(id)
      attempt(() => storage?.removeItem(prefix + id))
    },
  }
}

/** The writes that other pages of this user have recorded, in the order of their requests. */
export const unfinishedWrites = (): UnfinishedWrite[] => {
  const storage = safeLocalStorage()
  const keys = Array.from({ length: storage?.length ?? 0 }, (_, index) => storage?.key(index) ?? "")
  const writes = keys.flatMap(key => {
    const page = otherPageOfWrite(key)
    if (page === null) return []
    const record = parseJsonText(storage?.getItem(key) ?? null)
    if (!isRecord(record) || !isRecord(record.args) || record.userId !== currentUserId()) return []
    const [at, order] = [Number(record.at), Number(record.count)]
    const id = key.slice(prefix.length)
    const forget = () => attempt(() => storage?.removeItem(key))
    return [{ id, page, order, at, name: String(record.name), args: record.args, forget }]
  })
  return writes.sort((a, b) => a.at - b.at || a.order - b.order)
}
