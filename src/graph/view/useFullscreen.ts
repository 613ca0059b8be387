import { useCallback, useEffect, useState } from "react"
import { fillScreen, leaveFullscreen, zenStore } from "#core/navigation/tabs/zen.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"

interface Fullscreen {
  readonly fullscreen: boolean
  readonly enter: () => void
  readonly exit: () => void
}

/**
 * For a section that fills the window while `fullscreen` is true. The whole page goes into the
 * browser's own full screen, where it allows that: dialogs and tooltips stand beside the section, and
 * would not be seen if it went there alone.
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
      // The user left by the browser's own means.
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
  // Whoever goes to another page has left it, too.
  useEffect(() => exit, [exit])
  return { fullscreen, enter, exit }
}
