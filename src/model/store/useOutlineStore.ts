import { useSyncExternalStore } from "react"
import type { ObjectRecord } from "../objects/objectRecord.ts"
import type { OutlineState } from "./outlineState.ts"
import { outlineStore } from "./outlineStore.ts"
import type { StateStore } from "./stateStore.ts"

/**
 * Draws the component again when the selected slice is another value. The selector must not build a new
 * list or record on every call: it selects parts, and the component derives the rest.
 */
export const useStateStore = <State extends object, Slice>(
  store: StateStore<State>,
  selector: (state: State) => Slice,
): Slice => {
  const slice = () => selector(store.getState())
  return useSyncExternalStore(store.subscribe, slice, slice)
}

export const useOutlineStore = <Slice>(selector: (state: OutlineState) => Slice): Slice =>
  useStateStore(outlineStore, selector)

/** The object as it is now, for rows whose list is older. One that is gone stays as it was. */
export const useCurrentObject = (object: ObjectRecord): ObjectRecord =>
  useOutlineStore(({ objects }) => objects.get(object.id)) ?? object
