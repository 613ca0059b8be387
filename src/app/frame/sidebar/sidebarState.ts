/** Whether the sidebar and its sections are open. */
import { panelStore } from "#core/navigation/tabs/panel.ts"
import {
  currentPref,
  devicePref,
  type PrefDefinition,
  setPref,
  textCodec,
  usePref,
} from "#data/prefs/preference.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { isPhoneWidth, isTabletWidth } from "#shared/lib/platform.ts"
import { useIsPhoneWidth, useIsTabletWidth } from "#shared/lib/usePlatform.ts"

const openPref = (key: string, whenUnset: boolean): PrefDefinition<boolean> =>
  devicePref(
    key,
    textCodec({
      parse: raw => (whenUnset ? raw !== "closed" : raw === "open"),
      serialize: open => (open ? "open" : "closed"),
    }),
  )

export const sidebarSectionPrefs = {
  types: openPref("plenk-os:sidebar-section:types", true),
  favorites: openPref("plenk-os:sidebar-section:favorites", true),
  recent: openPref("plenk-os:sidebar-section:recent", true),
} as const

export type SidebarSectionId = keyof typeof sidebarSectionPrefs

export const sidebarTypesMorePref = openPref("plenk-os:sidebar-types-more", false)

const sidebarOpenPref = openPref("plenk-os:sidebar", true)

/** The sheet that replaces the sidebar on phones; closed at first. */
export const sidebarSheetStore = createStateStore({ open: false })

export const openSidebarSheet = (): void => sidebarSheetStore.setState({ open: true })
export const closeSidebarSheet = (): void => sidebarSheetStore.setState({ open: false })

/** On a tablet, the right panel folds the sidebar, unless the user has opened it beside the panel. */
const besidePanelStore = createStateStore({ isWanted: false })

const hasLittleSpace = (): boolean => isTabletWidth() && panelStore.getState().open

export const isSidebarOpen = (): boolean =>
  isPhoneWidth()
    ? sidebarSheetStore.getState().open
    : currentPref(sidebarOpenPref) && (!hasLittleSpace() || besidePanelStore.getState().isWanted)

export const toggleSidebar = (): void => {
  const open = !isSidebarOpen()
  if (isPhoneWidth()) {
    sidebarSheetStore.setState({ open })
    return
  }
  besidePanelStore.setState({ isWanted: open && hasLittleSpace() })
  setPref(sidebarOpenPref, open)
}

/** Whether the sidebar only shows icons. */
export const useIconMode = (): boolean => {
  usePref(sidebarOpenPref)
  useStateStore(panelStore, ({ open }) => open)
  useStateStore(besidePanelStore, ({ isWanted }) => isWanted)
  useIsTabletWidth()
  return !useIsPhoneWidth() && !isSidebarOpen()
}

/** An event of the window by which other parts of the page open and close the sidebar. */
export const toggleSidebarEvent = "plenk-os:toggle-sidebar"
