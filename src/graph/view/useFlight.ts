import { useEffect } from "react"
import { matchesShortcut } from "#core/navigation/keys/shortcutKeys.ts"
import { graphShapePref, setGraphShape } from "#core/navigation/notes/viewPreferences.ts"
import { getRouter, navigateToHref } from "#core/navigation/routes/router.ts"
import { currentPref, usePref } from "#data/prefs/preference.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { selectedBlocks } from "#outline/selection/selectedBlocks.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { isForPage } from "#shared/lib/keyOwner.ts"
import { closestOverlay } from "#shared/lib/overlays.ts"

// Whether one flies through the graph. Not remembered: each page begins with both feet on the
// ground.

const flyModeStore = createStateStore({ on: false })

const useFlyMode = (): boolean => useStateStore(flyModeStore, ({ on }) => on)

/** Only the deep graph can be flown through. */
export const startFly = (): void => {
  if (currentPref(graphShapePref) !== "3d") setGraphShape("3d")
  if (getRouter().state.location.pathname !== "/graph") navigateToHref("/graph")
  flyModeStore.setState({ on: true })
}

export const stopFly = (): void => flyModeStore.setState({ on: false })

const toggleFly = (): void => {
  if (flyModeStore.getState().on) stopFly()
  else startFly()
}

const isFlyKey = (event: KeyboardEvent): boolean =>
  matchesShortcut("graphFly", event) &&
  !event.repeat &&
  !event.defaultPrevented &&
  isForPage(event.target)

/**
 * Whether one flies through the graph in this section, the one of all notes. F begins and ends it;
 * it also ends with the section and in a flat graph.
 */
export const useFlight = (section: HTMLElement | null): boolean => {
  const isOn = useFlyMode()
  const isDeep = usePref(graphShapePref) === "3d"

  useEffect(() => {
    if (!section) return
    const endKeys = onKeyLayer("first", event => {
      const visualization = closestOverlay(event.target, ["noteVisualization"])
      // A structure tree in the panel has its own F, and selected blocks are folded by it.
      const isOther = (visualization && visualization !== section) || selectedBlocks()
      if (!isFlyKey(event) || isOther) return
      event.preventDefault()
      toggleFly()
    })
    return () => {
      endKeys()
      stopFly()
    }
  }, [section])

  useEffect(() => {
    if (section && isOn && !isDeep) stopFly()
  }, [section, isOn, isDeep])

  return section !== null && isOn && isDeep
}
