import { useStateStore } from "#model/store/useOutlineStore.ts"
import { livePref, type PrefDefinition } from "./preference.ts"

/** With `select`, the view is drawn again only when the selected part is another value. */
export function usePref<T>(pref: PrefDefinition<T>): T
export function usePref<T, Part>(pref: PrefDefinition<T>, select: (value: T) => Part): Part
export function usePref<T>(
  pref: PrefDefinition<T>,
  select: (value: T) => unknown = value => value,
) {
  return useStateStore(livePref(pref), ({ value }) => select(value))
}
