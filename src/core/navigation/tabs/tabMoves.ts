/**
 * Moves tabs between the two halves of the window, and runs the commands that
 * keys have for the active tab.
 */
import { translate } from "#model/i18n/translate.ts"
import { pause } from "#shared/lib/pause.ts"
import { isPhoneWeb } from "#shared/lib/platform.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { objectPath } from "../links/linkForms.ts"
import { navigateToHref } from "../routes/router.ts"
import { routeKey } from "../routes/routes.ts"
import { focusedSide } from "./focusSide.ts"
import { closeMainTab, mainTabsStore, openMainTab, togglePinMainTab } from "./mainTabs.ts"
import {
  activePanelTab,
  closePanelOnPhoneWeb,
  closePanelTab,
  openInPanel,
  panelAllowed,
  panelStore,
  togglePinPanelTab,
} from "./panel.ts"
import { moveTabInList, type Side, type TabRecord } from "./tabList.ts"

const openObjectInNewMainTab = (objectId: string): void => {
  const href = objectPath(objectId)
  openMainTab(routeKey(href), "new")
  navigateToHref(href)
}

const panelTab = (tabId: string) => panelStore.getState().tabs.find(({ id }) => id === tabId)

export const showPanelTabInMain = (tabId: string): void => {
  const tab = panelTab(tabId)
  if (!tab) return
  closePanelOnPhoneWeb()
  openObjectInNewMainTab(tab.objectId)
}

const isOf = (objectId: string) => (tab: { readonly objectId?: string }) =>
  tab.objectId === objectId

/** The old tab closes last. If it is pinned it stays, and the note is open on both sides. */
export const moveMainTabToPanel = async (tabId: string, index?: number): Promise<void> => {
  const objectId = mainTabsStore.getState().tabs.find(({ id }) => id === tabId)?.objectId
  if (!objectId || !panelAllowed()) return
  // Closing this tab changes the address, and on a phone every change of address closes the panel.
  const closesFirst = isPhoneWeb()
  if (closesFirst) {
    await closeMainTab(tabId)
    await pause(0)
  }
  openInPanel(objectId)
  const moved = panelStore.getState().tabs.find(isOf(objectId))
  if (moved && index !== undefined) {
    panelStore.setState(state => moveTabInList(state, moved.id, index))
  }
  if (!closesFirst) await closeMainTab(tabId)
}

export const movePanelTabToMain = async (tabId: string, index?: number): Promise<void> => {
  const tab = panelTab(tabId)
  if (!tab) return
  showPanelTabInMain(tabId)
  const moved = mainTabsStore.getState().tabs.find(isOf(tab.objectId))
  if (moved && index !== undefined) {
    mainTabsStore.setState(state => moveTabInList(state, moved.id, index))
  }
  await closePanelTab(tabId)
}

/** The tab on which a key acts. Undefined in the panel while a view is shown there. */
const activeTab = (side: Side): { tab: TabRecord | undefined; inPanel: boolean } => {
  const panel = panelStore.getState()
  if (side === "panel" && panel.open) return { tab: activePanelTab(panel), inPanel: true }
  const { tabs, active } = mainTabsStore.getState()
  return { tab: tabs.find(({ id }) => id === active), inPanel: false }
}

export const closeActiveTab = (side: Side = "main"): void => {
  const { tab, inPanel } = activeTab(side)
  if (!tab) return
  if (tab.pinned) showToast(translate("singleKeys.pinnedNoClose"))
  else if (inPanel) void closePanelTab(tab.id)
  else void closeMainTab(tab.id)
}

export const togglePinTab = (side: Side = focusedSide()): void => {
  const { tab, inPanel } = activeTab(side)
  if (!tab) {
    if (inPanel) showToast(translate("singleKeys.toolNoPin"))
    return
  }
  if (inPanel) togglePinPanelTab(tab.id)
  else togglePinMainTab(tab.id)
  showToast(translate(tab.pinned ? "singleKeys.unpinned" : "singleKeys.pinned"))
}
