import { useCallback, useEffect, useState } from "react"
import { fillScreen, leaveFullscreen, zenStore } from "#core/navigation/tabs/zen.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"

export interface Fullscreen {
  readonly fullscreen: boolean
  readonly enter: () => void
  readonly exit: () => void
}

/**
 * Makes a section fill the window, and the page fill the screen if the browser allows it. The section
 * can't do that alone, since dialogs and tooltips are drawn outside of it and would be invisible.
 */
export const useFullscreen = (): Fullscreen => {
  const [fullscreen, setFullscreen] = useState(false)

  const enter = useCallback(() => {
    setFullscreen(true)
    if (!document.fullscreenElement) void fillScreen()
  }, [])
  const exit = useCallback(() => {
    setFullscreen(false)
    if (!zenStore.getState().on) leaveFullscreen()
  }, [])

  useEffect(() => {
    if (!fullscreen) return
    let wasGranted = document.fullscreenElement !== null
    const follow = () => {
      if (document.fullscreenElement) wasGranted = true
      // The user has left full screen by the browser's own means.
      else if (wasGranted) exit()
    }
    document.addEventListener("fullscreenchange", follow)
    const stopKeys = onKeyLayer("last", event => {
      if (event.key !== "Escape" || event.defaultPrevented) return
      event.preventDefault()
      exit()
    })
    return () => {
      document.removeEventListener("fullscreenchange", follow)
      stopKeys()
    }
  }, [fullscreen, exit])
  // Going to another page also leaves full screen.
  useEffect(() => exit, [exit])
  return { fullscreen, enter, exit }
}
