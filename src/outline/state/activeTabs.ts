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

/** The pane that shows what is inside the open tab. */
export const tabPaneKey = (pane: string, tabsId: string): string => `tabs:${pane}:${tabsId}`

/** The tabs block whose open tab a pane shows, and the pane that the block stands in. */
export const tabsOfPane = (
  pane: string,
): { readonly pane: string; readonly tabsId: string } | null => {
  if (!pane.startsWith("tabs:")) return null
  const end = pane.lastIndexOf(":")
  return { pane: pane.slice(5, end), tabsId: pane.slice(end + 1) }
}

/** The pane around all tabs that a pane stands in. */
export const paneAroundTabs = (pane: string): string => {
  const tabs = tabsOfPane(pane)
  return tabs ? paneAroundTabs(tabs.pane) : pane
}
