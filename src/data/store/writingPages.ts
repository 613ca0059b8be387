/**
 * Tells which pages still finish their recorded writes themselves. No other page may do it meanwhile: the
 * next write of such a page wouldn't know of that, and its latest text would pass for an older one.
 */
import { pageId } from "#shared/lib/pageId.ts"

const prefix = "plenk-os:writing:"
/** Locks of pages that are open, whether they can write or not. */
const openPrefix = "plenk-os:open-page:"
const locks = () => globalThis.navigator?.locks

/**
 * Why a page can't finish its writes: it is being closed, its writes fail as on a full disk, or it works
 * in memory only.
 */
type Hindrance = "ends" | "fails" | "isInMemory"

const hindrances = new Set<Hindrance>()
let leaveToOthers: (() => void) | null = null
let tellClosing: (() => void) | null = null

const holdOpen = (): void => {
  if (tellClosing || hindrances.has("ends")) return
  const end = new Promise<void>(resolve => {
    tellClosing = resolve
  })
  void locks()?.request(openPrefix + pageId, () => end)
}

/** Holds a lock with the page's name. If the page crashes, the browser releases it. */
export const holdWriting = (): void => {
  holdOpen()
  if (leaveToOthers || hindrances.size) return
  const end = new Promise<void>(resolve => {
    leaveToOthers = resolve
  })
  void locks()?.request(prefix + pageId, () => end)
}

/** While a page has a hindrance, other pages may finish its writes. */
export const setHindrance = (hindrance: Hindrance, isThere: boolean): void => {
  if (!isThere) {
    hindrances.delete(hindrance)
    return
  }
  hindrances.add(hindrance)
  if (hindrance === "ends") {
    tellClosing?.()
    tellClosing = null
  }
  leaveToOthers?.()
  leaveToOthers = null
}

const findLocks = async (start: string): Promise<ReadonlySet<string>> => {
  const { held = [] } = (await locks()?.query()) ?? {}
  return new Set(held.map(({ name = "" }) => name.replace(start, "")))
}

export const findWritingPages = (): Promise<ReadonlySet<string>> => findLocks(prefix)

/** Whether the page is there, though it may be unable to write. */
export const isPageOpen = async (page: string): Promise<boolean> =>
  (await findLocks(openPrefix)).has(page)

export const whenWritingEnds = async (page: string): Promise<void> => {
  await locks()?.request(prefix + page, () => {})
}
