/**
 * Which pages write by themselves what they have noted. Nobody else may meanwhile: the next note of such a
 * page would know nothing of that, and its last words pass for older ones.
 */
import { pageId } from "#shared/lib/pageId.ts"

const prefix = "plenk-os:writing:"
const locks = () => globalThis.navigator?.locks

/** It is being closed, has no room for what it writes, or may write nothing at all. */
type Hindrance = "ends" | "fails" | "isInMemory"

const hindrances = new Set<Hindrance>()
let leaveToOthers: (() => void) | null = null

/** Holds a lock of the page's name. Should the page crash, the browser frees it. */
export const holdWriting = (): void => {
  if (leaveToOthers || hindrances.size) return
  const end = new Promise<void>(resolve => {
    leaveToOthers = resolve
  })
  void locks()?.request(prefix + pageId, () => end)
}

/** While something hinders the page, another one may write what it has noted. */
export const setHindrance = (hindrance: Hindrance, isThere: boolean): void => {
  if (!isThere) {
    hindrances.delete(hindrance)
    return
  }
  hindrances.add(hindrance)
  leaveToOthers?.()
  leaveToOthers = null
}

export const findWritingPages = async (): Promise<ReadonlySet<string>> => {
  const { held = [] } = (await locks()?.query()) ?? {}
  return new Set(held.map(({ name = "" }) => name.replace(prefix, "")))
}

export const whenWritingEnds = async (page: string): Promise<void> => {
  await locks()?.request(prefix + page, () => {})
}
