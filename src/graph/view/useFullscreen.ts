import { useCallback, useEffect, useState } from "react"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"

interface Fullscreen {
  readonly fullscreen: boolean
  readonly enter: () => void
  readonly exit: () => void
}

/**
 * For a section that fills the window while `fullscreen` is true. The browser's own full screen is
 * asked for as well, but it may refuse.
 */
export const useFullscreen = (section: HTMLElement | null): Fullscreen => {
  const [fullscreen, setFullscreen] = useState(false)

  useEffect(() => {
    if (!fullscreen || !section) return
    let wasGranted = false
    const follow = () => {
      if (document.fullscreenElement === section) wasGranted = true
      // The user left by the browser's own means.
      else if (wasGranted) setFullscreen(false)
    }
    document.addEventListener("fullscreenchange", follow)
    const stopKeys = onKeyLayer("last", event => {
      if (event.key !== "Escape" || event.defaultPrevented || document.fullscreenElement) return
      event.preventDefault()
      setFullscreen(false)
    })
    return () => {
      document.removeEventListener("fullscreenchange", follow)
      stopKeys()
    }
  }, [fullscreen, section])

  const enter = useCallback(() => {
    setFullscreen(true)
    // Absent on some phones.
    void Promise.resolve(section?.requestFullscreen?.()).catch(() => {})
  }, [section])
  const exit = useCallback(() => {
    setFullscreen(false)
    if (document.fullscreenElement) void document.exitFullscreen().catch(() => {})
  }, [])
  return { fullscreen, enter, exit }
}
