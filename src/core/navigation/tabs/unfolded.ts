/** What the user has unfolded in lists. It is the same on return, until the application is loaded anew. */
import { onNotesLeave } from "#data/account/accountSwitch.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"

const unfoldedStore = createStateStore<{ readonly lists: ReadonlyMap<string, unknown> }>({
  lists: new Map(),
})

// The keys can contain searched words, which the next account must not see.
onNotesLeave(() => unfoldedStore.setState({ lists: new Map() }))

/** `initial` must be the same value each time. */
export const useUnfolded = <Value>(
  list: string,
  initial: Value,
): [Value, (value: Value) => void] => {
  const value = useStateStore(unfoldedStore, ({ lists }) => lists.get(list) ?? initial) as Value
  const unfold = (next: Value) => {
    const { lists } = unfoldedStore.getState()
    unfoldedStore.setState({ lists: new Map(lists).set(list, next) })
  }
  return [value, unfold]
}
