import { onStoredElsewhere } from "#data/prefs/localValues.ts"
import type { PrefDefinition } from "#data/prefs/preference.ts"
import type { StateStore } from "#model/store/stateStore.ts"
import type { TabListState, TabRecord } from "./tabList.ts"

/** Windows that began with the same list may use an id for different places by now. */
const withFreshIds = <Tab extends TabRecord>(
  added: readonly Tab[],
  tabs: readonly Tab[],
): Tab[] => {
  const ids = new Set(tabs.map(({ id }) => id))
  return added.map(tab => (ids.has(tab.id) ? { ...tab, id: crypto.randomUUID() } : tab))
}

/** Pinned tabs are those of all windows; the others each window has to itself. */
const withPins = <Tab extends TabRecord>(
  tabs: readonly Tab[],
  pins: readonly Tab[],
  isKnown: (tab: Tab) => boolean,
): readonly Tab[] => {
  const left = new Map(pins.map(tab => [tab.key, tab]))
  const own = tabs.map(tab => {
    const pinned = left.delete(tab.key)
    return tab.pinned === pinned ? tab : { ...tab, pinned }
  })
  return [...withFreshIds([...left.values()].filter(isKnown), own), ...own]
}

/**
 * Each window stores its whole list, so without this the last one would unpin what others pinned. A
 * note that was just made elsewhere may still be on its way here: its pin is only passed on.
 */
export const storeTabs = <Tab extends TabRecord, State extends TabListState<Tab>>(
  store: StateStore<State & TabListState<Tab>>,
  pref: PrefDefinition<State & TabListState<Tab>>,
  isKnown: (tab: Tab) => boolean,
): void => {
  let isFollowing = false
  let awaited: readonly Tab[] = []
  store.subscribe(state => {
    // Two windows that answer each other would never end.
    if (isFollowing) return
    pref.write({ ...state, tabs: [...state.tabs, ...withFreshIds(awaited, state.tabs)] })
  })
  onStoredElsewhere(pref.key, () => {
    const pins = pref.read().tabs.filter(({ pinned }) => pinned)
    awaited = pins.filter(tab => !isKnown(tab))
    isFollowing = true
    try {
      store.setState(state => ({ ...state, tabs: withPins(state.tabs, pins, isKnown) }))
    } finally {
      isFollowing = false
    }
  })
}
