/** Zen mode: one side of the window and nothing else, in full screen where the browser allows it. */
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

/** The page is in full screen because of zen mode. */
let ownsFullscreen = false

interface KeyboardLock {
  lock?(keys: readonly string[]): Promise<void>
  unlock?(): void
}

const keyboard = (): KeyboardLock | undefined =>
  (navigator as Navigator & { keyboard?: KeyboardLock }).keyboard

const isFullscreen = () => document.fullscreenElement === document.documentElement

/** With Escape locked, one press leaves what fills the screen and not just the full screen. */
export const fillScreen = async () => {
  try {
    await document.documentElement.requestFullscreen()
    await keyboard()?.lock?.(["Escape"])
  } catch {
    // The window will do as well.
  }
}

export const leaveFullscreen = (): void => {
  keyboard()?.unlock?.()
  if (isFullscreen()) document.exitFullscreen().catch(() => {})
}

export const enterZen = (side: Side = "main"): void => {
  const isPanel = side === "panel" && panelStore.getState().open
  zenStore.setState({ on: true, side: isPanel ? "panel" : "main" })
  // It would lie over the text again when zen mode ends.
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

/** Leaving full screen by the browser's own means ends zen mode, which is all that it is for. */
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

/** The side that the user turned to must not stay hidden. */
const followPanel = (panel: PanelState, previous: PanelState) => {
  const { on, side } = zenStore.getState()
  if (!on) return
  const opened = panel.open && (!previous.open || panel.active !== previous.active)
  if (side === "main" ? opened : !panel.open) leaveZen()
}

/** Nor must the place that they went to, be it by a button beside the note in the panel. */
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

/** For the application's frame, once. */
export const useZenFullscreen = (): void => useEffect(install, [])
