import { onStoredElsewhere } from "#data/prefs/localValues.ts"
import type { PrefDefinition } from "#data/prefs/preference.ts"
import type { StateStore } from "#model/store/stateStore.ts"
import type { TabListState, TabRecord } from "./tabList.ts"

/** Pinned tabs are those of all windows; the others each window has to itself. */
export const withPinsOf = <Tab extends TabRecord, State extends TabListState<Tab>>(
  state: State & TabListState<Tab>,
  elsewhere: readonly Tab[],
): State => {
  const pins = new Map(elsewhere.filter(({ pinned }) => pinned).map(tab => [tab.key, tab]))
  const tabs = state.tabs.map(tab => {
    const pinned = pins.delete(tab.key)
    return tab.pinned === pinned ? tab : { ...tab, pinned }
  })
  // Windows that began with the same list may use an id for different places by now.
  const ids = new Set(tabs.map(({ id }) => id))
  const added = Array.from(pins.values(), tab =>
    ids.has(tab.id) ? { ...tab, id: crypto.randomUUID() } : tab,
  )
  return { ...state, tabs: [...added, ...tabs] }
}

/** Each window stores its whole list, so without this the last one would unpin what others pinned. */
export const storeTabs = <Tab extends TabRecord, State extends TabListState<Tab>>(
  store: StateStore<State & TabListState<Tab>>,
  pref: PrefDefinition<State & TabListState<Tab>>,
  /** A note that was just made elsewhere may still be on its way; its tab would be swept here. */
  isKnown: (tab: Tab) => boolean,
): void => {
  let isFollowing = false
  store.subscribe(state => {
    // Two windows that answer each other would never end.
    if (!isFollowing) pref.write(state)
  })
  onStoredElsewhere(pref.key, () => {
    isFollowing = true
    try {
      store.setState(state =>
        withPinsOf<Tab, State & TabListState<Tab>>(state, pref.read().tabs.filter(isKnown)),
      )
    } finally {
      isFollowing = false
    }
  })
}
