/**
 * What a page has yet to write waits in local storage, where the next page finds it. Each page has a
 * key of its own, so that tabs which close together don't overwrite each other.
 */
import { outlineStore } from "#model/store/outlineStore.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { safeLocalStorage, storedJson } from "../prefs/localValues.ts"
import { currentUserId } from "../sync/currentSpace.ts"

interface Stored<T> {
  readonly userId: string
  readonly value: T
}

export interface Leftover<T> {
  readonly value: T
  /**
   * Once all of it is written. A page that goes on in memory has written nothing, whatever it was told;
   * and what another tab has stored since is not taken up yet.
   */
  readonly remove: () => void
}

export interface Leftovers<T> {
  /** Whether it could be stored. */
  keep(value: T): boolean
  /** True when nothing of this page is stored any more. */
  forget(): boolean
  /** Whether another page stores its own under this key. */
  isLeftKey(key: string): boolean
  /** What other pages of this user have stored. */
  left(): Leftover<T>[]
}

export const createLeftovers = <T>(name: string): Leftovers<T> => {
  const prefix = `plenk-os:${name}:`
  const ownKey = prefix + crypto.randomUUID()
  const storedAt = (key: string) => storedJson(key, value => value as Stored<T> | null)
  const own = storedAt(ownKey)
  const isLeftKey = (key: string) => key.startsWith(prefix) && key !== ownKey

  return {
    keep: value => own.write({ userId: currentUserId(), value }),
    forget: own.remove,
    isLeftKey,
    left: () => {
      const storage = safeLocalStorage()
      const keys = Array.from({ length: storage?.length ?? 0 }, (_, index) => storage?.key(index))
      return keys.flatMap(key => {
        if (!key || !isLeftKey(key)) return []
        const stored = storedAt(key)
        const found = stored.read()
        if (found?.userId !== currentUserId()) return []
        const remove = () => {
          const isWritten = outlineStore.getState().saveState !== "memory"
          if (isWritten && sameValue(stored.read(), found)) stored.remove()
        }
        return [{ value: found.value, remove }]
      })
    },
  }
}

export interface WriteJournal<Change>
  extends Pick<Leftovers<readonly Change[]>, "isLeftKey" | "left"> {
  underWay(): readonly Change[]
  /** The changes are noted down until the write has ended, well or not. */
  keepUntilWritten<Result>(
    changes: readonly Change[],
    write: () => Promise<Result>,
  ): Promise<Result>
}

export const createWriteJournal = <Change>(name: string): WriteJournal<Change> => {
  const { keep, forget, isLeftKey, left } = createLeftovers<readonly Change[]>(name)
  const underWay = new Set<Change>()
  const noteDown = () => {
    if (underWay.size) keep([...underWay])
    else forget()
  }
  return {
    isLeftKey,
    left,
    underWay: () => [...underWay],
    keepUntilWritten: async (changes, write) => {
      const added = changes.filter(change => !underWay.has(change))
      // Whoever writes many in several steps has noted them all down.
      if (!added.length) return write()
      for (const change of added) underWay.add(change)
      noteDown()
      try {
        return await write()
      } finally {
        for (const change of added) underWay.delete(change)
        noteDown()
      }
    },
  }
}

/**
 * For values that are written whole: one that has changed since is newer and stays. Answers whether
 * `save` has written all.
 */
export const saveLeftValues = async <Change extends { readonly before: unknown }>(
  journal: WriteJournal<Change>,
  current: (change: Change) => unknown,
  save: (change: Change) => Promise<boolean>,
): Promise<boolean> => {
  for (const { value, remove } of journal.left()) {
    for (const change of value) {
      if (sameValue(current(change), change.before) && !(await save(change))) return false
    }
    remove()
  }
  return true
}
