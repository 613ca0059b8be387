import { onStoredElsewhere } from "#data/prefs/localValues.ts"
import type { PrefDefinition } from "#data/prefs/preference.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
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
): readonly Tab[] => {
  const left = new Map(pins.map(tab => [tab.key, tab]))
  const own = tabs.map(tab => {
    const pinned = left.delete(tab.key)
    return tab.pinned === pinned ? tab : { ...tab, pinned }
  })
  return [...withFreshIds([...left.values()], own), ...own]
}

/**
 * Each window stores its whole list, so without this the last one would unpin what others pinned. A
 * note that was just made elsewhere may still be on its way here: until then its pin is passed on.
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
    const listed = new Set(store.getState().tabs.map(({ key }) => key))
    awaited = pins.filter(tab => !listed.has(tab.key) && !isKnown(tab))
    isFollowing = true
    try {
      const shown = pins.filter(tab => !awaited.includes(tab))
      store.setState(state => ({ ...state, tabs: withPins(state.tabs, shown) }))
    } finally {
      isFollowing = false
    }
  })
  outlineStore.subscribe(({ objects }, previous) => {
    if (objects === previous.objects || !awaited.some(isKnown)) return
    const arrived = awaited.filter(isKnown)
    awaited = awaited.filter(tab => !arrived.includes(tab))
    store.setState(state => {
      const pins = state.tabs.filter(({ pinned }) => pinned)
      return { ...state, tabs: withPins(state.tabs, [...pins, ...arrived]) }
    })
  })
}
