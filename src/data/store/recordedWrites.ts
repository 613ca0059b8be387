/**
 * Every write of the data store is recorded in local storage until the database has it, so that the next
 * page can finish the writes of a page that was closed too early.
 *
 * After a crash of the browser, local storage comes back as it was up to half a minute before. So each
 * page numbers its records, and every transaction stores up to which number all of them are done.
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
  /** The page that has recorded the write. */
  readonly page: string
  readonly number: number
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
  /** When the page asked for the write, in epoch milliseconds. */
  readonly at: number
}

const prefix = "plenk-os:write:"
let count = 0
/** When this page has recorded its last write. Its records must stay in order if the clock is set back. */
let lastAt = 0

/**
 * The numbers of this page's records that aren't done, each with the number from which on their text may be
 * needed: while the user types, a record is replaced again and again.
 */
const open = new Map<number, number>()

/** Up to which number all records of this page are done, once these writes are in the database. */
export const doneUpTo = (written: readonly RecordedWrite[]): number => {
  const numbers = new Set(written.map(({ number }) => number))
  const needed = [...open].flatMap(([number, from]) => (numbers.has(number) ? [] : from))
  return Math.min(count, ...needed.map(from => from - 1))
}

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

/** Functions that record a write once the page is hidden, by the number of the write. */
const unrecorded = new Map<number, () => void>()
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
  if (isNowHidden) recordAllWrites()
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

/** The numbers of writes under way for which local storage had no space. */
const unkept = new Set<number>()

export const recordAllWrites = (): void => {
  for (const record of unrecorded.values()) record()
}

/** Whether the next page could finish all writes of this one. */
export const areWritesRecorded = (): boolean => {
  recordAllWrites()
  return unkept.size === 0
}

/** Until the database is open, the user's id is only known from the account. */
const writerId = (): string => currentUserId() || (currentAccount()?.user.id ?? "")

interface RecordOptions {
  /** The new record takes the place of these, which the caller then forgets. */
  readonly replaces?: readonly OwnWrite[]
  /** The write comes before all others of this page. */
  readonly isFirst?: boolean
}

export const recordWrite = (
  { name, args }: RequestRecord,
  { replaces = [], isFirst = false }: RecordOptions = {},
): OwnWrite => {
  holdWriting()
  lastAt = Math.max(lastAt, Date.now())
  const number = isFirst ? 0 : ++count
  open.set(number, Math.min(number, ...replaces.flatMap(older => open.get(older.number) ?? [])))
  const key = `${prefix}${pageId}:${number}`
  const storage = safeLocalStorage()
  const about = { userId: writerId(), at: isFirst ? 0 : lastAt, count: number, name }
  let isKept = false
  const record = () => {
    unrecorded.delete(number)
    const text = JSON.stringify({ ...about, args: plainArgs(args) })
    isKept = attempt(() => storage!.setItem(key, text))
    if (isKept) unkept.delete(number)
    else unkept.add(number)
  }
  if (isLarge(args)) unrecorded.set(number, record)
  else record()
  return {
    page: pageId,
    number,
    isTaken: () => isKept && storage?.getItem(key) === null,
    leave: () => {
      record()
      // The user who clears the site's data also deletes this record, perhaps a moment later. So the
      // write is recorded again when the page is hidden.
      unrecorded.set(number, record)
      return isKept
    },
    forget: () => {
      if (isFrozen) return
      isKept = false
      open.delete(number)
      unrecorded.delete(number)
      unkept.delete(number)
      attempt(() => storage?.removeItem(key))
    },
  }
}

const storedKeys = (): string[] => {
  const storage = safeLocalStorage()
  return Array.from({ length: storage?.length ?? 0 }, (_, index) => storage?.key(index) ?? "")
}

export const hasUnfinishedWrites = (page: string): boolean =>
  storedKeys().some(key => otherPageOfWrite(key) === page)

/** The writes that other pages of this user have recorded, in the order of their requests. */
export const unfinishedWrites = (): UnfinishedWrite[] => {
  const storage = safeLocalStorage()
  const writes = storedKeys().flatMap(key => {
    const page = otherPageOfWrite(key)
    if (page === null) return []
    const record = parseJsonText(storage?.getItem(key) ?? null)
    if (!isRecord(record) || !isRecord(record.args) || record.userId !== currentUserId()) return []
    const [at, number] = [Number(record.at), Number(record.count)]
    const forget = () => attempt(() => storage?.removeItem(key))
    return [{ page, number, at, name: String(record.name), args: record.args, forget }]
  })
  return writes.sort((a, b) => a.at - b.at || a.number - b.number)
}
