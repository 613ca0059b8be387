/** The open tab of each block with tabs, until the page is closed. */
import { createStateStore } from "#model/store/stateStore.ts"

interface ActiveTabState {
  /** The id of the open tab, by the id of the block with the tabs. */
  readonly active: ReadonlyMap<string, string>
}

export const activeTabStore = createStateStore<ActiveTabState>({ active: new Map() })

export const setActiveTab = (tabsId: string, tabId: string): void => {
  const { active } = activeTabStore.getState()
  if (active.get(tabsId) !== tabId) {
    activeTabStore.setState({ active: new Map(active).set(tabsId, tabId) })
  }
}

/** The last open tab if it still exists, else the first one. */
export const openTabOf = (tabs: readonly string[], last: string | undefined): string | undefined =>
  last !== undefined && tabs.includes(last) ? last : tabs[0]
