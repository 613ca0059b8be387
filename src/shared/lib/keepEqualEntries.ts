import type { PersistentMap } from "./persistentMap.ts"

/**
 * The new entries, with the old value wherever both are equal, so that whoever compares by identity
 * sees only what changed. The old map itself when nothing did.
 */
export const keepEqualEntries = <V>(
  old: PersistentMap<V>,
  next: ReadonlyMap<string, V>,
  isEqual: (old: V, next: V) => boolean,
): PersistentMap<V> => {
  const kept = old.edit()
  for (const key of old.keys()) if (!next.has(key)) kept.delete(key)
  for (const [key, value] of next) {
    const known = old.get(key)
    if (known === undefined || !isEqual(known, value)) kept.set(key, value)
  }
  return kept.finish()
}
