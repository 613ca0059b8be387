import { type RefObject, useEffect, useState } from "react"

/** Whether tools laid over the frame would hide most of what it shows. */
export const useIsSmallFrame = (frame: RefObject<HTMLElement | null>): boolean => {
  const [isSmall, setSmall] = useState(false)
  useEffect(() => {
    const element = frame.current
    if (!element) return
    const observer = new ResizeObserver(() =>
      setSmall(element.offsetWidth < 280 || element.offsetHeight < 80),
    )
    observer.observe(element)
    return () => observer.disconnect()
  }, [frame])
  return isSmall
}
