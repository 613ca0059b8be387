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

// Whether the user is flying through the graph. This isn't stored, so a new page
// never begins with a flight.

const flyModeStore = createStateStore({ on: false })

const useFlyMode = (): boolean => useStateStore(flyModeStore, ({ on }) => on)

/** Switches to the deep graph, since only that can be flown through. */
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
 * Whether the user is flying through the graph in this section. The F key begins and ends a flight. It
 * also ends when the section goes away or its graph becomes flat.
 */
export const useFlight = (section: HTMLElement | null): boolean => {
  const isOn = useFlyMode()
  const isDeep = usePref(graphShapePref) === "3d"

  useEffect(() => {
    if (!section) return
    const endKeys = onKeyLayer("first", event => {
      const visualization = closestOverlay(event.target, ["noteVisualization"])
      // In the structure tree and for selected blocks, F means folding.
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

  const isFlying = section !== null && isOn && isDeep
  useEffect(() => {
    // Otherwise keys that are pressed together would count as letters of a word.
    if (isFlying) section.focus({ preventScroll: true })
  }, [section, isFlying])
  return isFlying
}
