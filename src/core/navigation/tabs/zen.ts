/** Zen mode shows one half of the window and nothing else, in full screen if the browser allows it. */
import { useEffect } from "react"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { isInText } from "#shared/lib/keyOwner.ts"
import { isOverlayOpen } from "#shared/lib/overlays.ts"
import type { RouterState } from "../routes/createRouter.ts"
import { getRouter } from "../routes/router.ts"
import { closePanelOnPhoneWeb, type PanelState, panelStore } from "./panel.ts"
import type { Side } from "./tabList.ts"

interface ZenState {
  readonly on: boolean
  readonly side: Side
}

export const zenStore = createStateStore<ZenState>({ on: false, side: "main" })

export const useIsZen = (side: Side): boolean =>
  useStateStore(zenStore, zen => zen.on && zen.side === side)

/** Whether the page is in full screen because of zen mode. */
let ownsFullscreen = false

interface KeyboardLock {
  lock?(keys: readonly string[]): Promise<void>
  unlock?(): void
}

const keyboard = (): KeyboardLock | undefined =>
  (navigator as Navigator & { keyboard?: KeyboardLock }).keyboard

const isFullscreen = () => document.fullscreenElement === document.documentElement

/**
 * Fills the screen. With the Escape key locked, the first press of it reaches the application instead
 * of only ending full screen.
 */
export const fillScreen = async () => {
  try {
    await document.documentElement.requestFullscreen()
    await keyboard()?.lock?.(["Escape"])
  } catch {
    // Without full screen, the view fills the window.
  }
}

export const leaveFullscreen = (): void => {
  keyboard()?.unlock?.()
  if (isFullscreen()) document.exitFullscreen().catch(() => {})
}

export const enterZen = (side: Side = "main"): void => {
  const isPanel = side === "panel" && panelStore.getState().open
  zenStore.setState({ on: true, side: isPanel ? "panel" : "main" })
  // Otherwise the panel would cover the text again when zen mode ends.
  if (!isPanel) closePanelOnPhoneWeb()
  void fillScreen()
}

export const leaveZen = (): void => {
  zenStore.setState({ on: false })
  ownsFullscreen = false
  leaveFullscreen()
}

export const toggleZen = (side?: Side): void =>
  zenStore.getState().on ? leaveZen() : enterZen(side)

/** Ends zen mode when the user leaves full screen by the browser's own means. */
const followFullscreen = () => {
  const { on } = zenStore.getState()
  if (isFullscreen()) {
    ownsFullscreen = on
    if (!on && !isOverlayOpen(["visualizationFullscreen"])) leaveFullscreen()
  } else if (ownsFullscreen && !document.fullscreenElement) {
    leaveZen()
  }
}

const leaveOnEscape = (event: KeyboardEvent) => {
  if (event.key !== "Escape" || event.defaultPrevented || !zenStore.getState().on) return
  if (isInText(event.target)) return
  event.preventDefault()
  leaveZen()
}

/** Ends zen mode when the user opens or closes the panel, since the other half must not stay hidden. */
const followPanel = (panel: PanelState, previous: PanelState) => {
  const { on, side } = zenStore.getState()
  if (!on) return
  const opened = panel.open && (!previous.open || panel.active !== previous.active)
  if (side === "main" ? opened : !panel.open) leaveZen()
}

/** Ends zen mode in the panel when the main area goes to another place. */
const followRoute = ({ location }: RouterState, previous: RouterState) => {
  const { on, side } = zenStore.getState()
  if (on && side === "panel" && location !== previous.location) leaveZen()
}

const install = (): (() => void) => {
  document.addEventListener("fullscreenchange", followFullscreen)
  const ends = [
    onKeyLayer("last", leaveOnEscape),
    panelStore.subscribe(followPanel),
    getRouter().store.subscribe(followRoute),
  ]
  return () => {
    document.removeEventListener("fullscreenchange", followFullscreen)
    for (const end of ends) end()
  }
}

/** Used once, in the frame of the application. */
export const useZenFullscreen = (): void => useEffect(install, [])
