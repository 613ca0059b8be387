/** Whether the sidebar and its sections are open. */
import {
  currentPref,
  devicePref,
  type PrefDefinition,
  setPref,
  textCodec,
  usePref,
} from "#data/prefs/preference.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { isPhoneWidth } from "#shared/lib/platform.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"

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

export const toggleSidebar = (): void => {
  if (isPhoneWidth()) sidebarSheetStore.setState(({ open }) => ({ open: !open }))
  else setPref(sidebarOpenPref, !currentPref(sidebarOpenPref))
}

export const isSidebarOpen = (): boolean =>
  isPhoneWidth() ? sidebarSheetStore.getState().open : currentPref(sidebarOpenPref)

/** Whether the sidebar only shows icons. */
export const useIconMode = (): boolean => {
  const isOpen = usePref(sidebarOpenPref)
  return !useIsPhoneWidth() && !isOpen
}

/** An event of the window by which other parts of the page open and close the sidebar. */
export const toggleSidebarEvent = "plenk-os:toggle-sidebar"
