import type { Store } from "./openStore.ts"

/** Something made once for each store: prepared statements, or what is remembered of it. */
export const perStore = <T>(make: (store: Store) => T): ((store: Store) => T) => {
  const made = new WeakMap<Store, T>()
  return store => {
    let value = made.get(store)
    if (value === undefined) {
      value = make(store)
      made.set(store, value)
    }
    return value
  }
}
