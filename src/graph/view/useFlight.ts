import { useEffect } from "react"
import { graphShapePref } from "#core/navigation/notes/viewPreferences.ts"
import { usePref } from "#data/prefs/preference.ts"
import { selectedBlocks } from "#outline/selection/selectedBlocks.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { closestOverlay, editableKinds, isInside } from "#shared/lib/overlays.ts"
import { stopFly, toggleFly, useFlyMode } from "./flyMode.ts"

const takesKeys = [...editableKinds, "dialog", "alertdialog", "menu", "listbox"] as const

const isFlyKey = (event: KeyboardEvent): boolean =>
  event.code === "KeyF" &&
  !event.repeat &&
  !event.defaultPrevented &&
  !(event.metaKey || event.ctrlKey || event.altKey || event.shiftKey) &&
  !isInside(event.target, takesKeys)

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
