/** Which tab of each tabs block is open; for the life of the page. */
import { createStateStore } from "#model/store/stateStore.ts"

interface ActiveTabState {
  /** Tab id by tabs block id. */
  readonly active: ReadonlyMap<string, string>
}

export const activeTabStore = createStateStore<ActiveTabState>({ active: new Map() })

export const setActiveTab = (tabsId: string, tabId: string): void => {
  const { active } = activeTabStore.getState()
  if (active.get(tabsId) !== tabId) {
    activeTabStore.setState({ active: new Map(active).set(tabsId, tabId) })
  }
}

/** The tab that was open last, as long as it is there, else the first one. */
export const openTabOf = (tabs: readonly string[], last: string | undefined): string | undefined =>
  last !== undefined && tabs.includes(last) ? last : tabs[0]
