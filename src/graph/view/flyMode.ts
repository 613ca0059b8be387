/** Whether one flies through the graph. Not remembered: each page begins with both feet on the ground. */
import { graphShapePref, setGraphShape } from "#core/navigation/notes/viewPreferences.ts"
import { getRouter, navigateToHref } from "#core/navigation/routes/router.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"

const flyModeStore = createStateStore({ on: false })

export const useFlyMode = (): boolean => useStateStore(flyModeStore, ({ on }) => on)

/** Only the deep graph can be flown through. */
export const startFly = (): void => {
  if (currentPref(graphShapePref) !== "3d") setGraphShape("3d")
  if (getRouter().state.location.pathname !== "/graph") navigateToHref("/graph")
  flyModeStore.setState({ on: true })
}

export const stopFly = (): void => flyModeStore.setState({ on: false })

export const toggleFly = (): void => {
  if (flyModeStore.getState().on) stopFly()
  else startFly()
}
