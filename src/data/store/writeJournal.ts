/**
 * Write journal: what the data store is asked to write waits in local storage until the database has
 * it. What a closed page has left there is written by the next one.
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

export interface NotedWrite {
  readonly id: string
  /** Once the database has it, or whoever asked for it knows that it hasn't. */
  readonly forget: () => void
}

/** A write of this page. */
export interface OwnWrite extends NotedWrite {
  /** Whether another tab has found the note and written it. */
  readonly isTaken: () => boolean
}

export interface LeftWrite extends NotedWrite, RequestRecord {
  readonly page: string
  /** When it was asked for. */
  readonly at: number
}

const prefix = "plenk-os:write:"
let count = 0

/** The other page that has noted a write under this key; null for any other key. */
export const pageOfLeftKey = (key: string): string | null => {
  const page = key.startsWith(prefix) ? key.slice(prefix.length).split(":", 1)[0]! : pageId
  return page === pageId ? null : page
}

let isFrozen = false

/** For a page that can write no more: what it has noted is for the next one. */
export const keepNotedWrites = (): void => {
  isFrozen = true
  setHindrance("isInMemory", true)
  setPageLeft(true)
  endWaits()
}

/** What is only asked for when the write's turn comes is asked for now. */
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
    // A storage that is full or switched off keeps nothing. The write itself goes on.
    return false
  }
}

/** A paste of thousands of blocks takes a tenth of a second to note, while somebody types. */
const isLarge = (args: object): boolean =>
  Object.values(args).some(value => Array.isArray(value) && value.length > 200)

/** How to note the large writes that are under way, by their ids. */
const unnoted = new Map<string, () => void>()
let isLeft = false

/** Large writes are noted only while the page is hidden, and may be about to end. */
export const setPageLeft = (left: boolean): void => {
  isLeft = left
  if (left) for (const note of unnoted.values()) note()
  else endWaits()
}

let waits: (() => void)[] = []

const endWaits = (): void => {
  for (const end of waits) end()
  waits = []
}

/** Resolves when somebody sees the page, which may never be again; what it has noted stays until then. */
export const pageInSight = (): Promise<void> =>
  new Promise(resolve => {
    if (isLeft && !isFrozen) waits.push(resolve)
    else resolve()
  })

/** The writes under way that local storage had no room for, by their ids. */
const unkept = new Set<string>()

/** Whether the next page could end all that this one was asked to write. */
export const areWritesNoted = (): boolean => {
  for (const note of unnoted.values()) note()
  return unkept.size === 0
}

/** Until the database has opened, the account alone says who writes. */
const writerId = (): string => currentUserId() || (currentAccount()?.user.id ?? "")

export const noteWrite = ({ name, args }: RequestRecord): OwnWrite => {
  holdWriting()
  const id = `${pageId}:${++count}`
  const storage = safeLocalStorage()
  const about = { userId: writerId(), at: Date.now(), count, name }
  let isKept = false
  const note = () => {
    unnoted.delete(id)
    const text = JSON.stringify({ ...about, args: plainArgs(args) })
    isKept = attempt(() => storage!.setItem(prefix + id, text))
    if (isKept) unkept.delete(id)
    else unkept.add(id)
  }
  if (isLarge(args) && !isLeft) unnoted.set(id, note)
  else note()
  return {
    id,
    isTaken: () => isKept && storage?.getItem(prefix + id) === null,
    forget: () => {
      if (isFrozen) return
      isKept = false
      unnoted.delete(id)
      unkept.delete(id)
      attempt(() => storage?.removeItem(prefix + id))
    },
  }
}

/** What other pages of this user have noted, in the order in which they were asked for it. */
export const leftWrites = (): LeftWrite[] => {
  const storage = safeLocalStorage()
  const keys = Array.from({ length: storage?.length ?? 0 }, (_, index) => storage?.key(index) ?? "")
  const notes = keys.flatMap(key => {
    const page = pageOfLeftKey(key)
    if (page === null) return []
    const note = parseJsonText(storage?.getItem(key) ?? null)
    if (!isRecord(note) || !isRecord(note.args) || note.userId !== currentUserId()) return []
    const [at, order] = [Number(note.at), Number(note.count)]
    const id = key.slice(prefix.length)
    const forget = () => attempt(() => storage?.removeItem(key))
    return [{ id, page, order, at, name: String(note.name), args: note.args, forget }]
  })
  return notes.sort((a, b) => a.at - b.at || a.order - b.order)
}
