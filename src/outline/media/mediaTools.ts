import { type RefObject, useEffect, useState } from "react"

/**
 * Tools that appear on hover are only drawn when the pointer or the focus first arrives: a note may
 * have a hundred pictures, and most of them are only looked at.
 */
export const useIsNear = () => {
  const [isNear, setNear] = useState(false)
  const onNear = () => setNear(true)
  return { isNear, approach: { onPointerEnter: onNear, onFocus: onNear } }
}

/** Whether the frame is so small that tools on it would hide most of the content. */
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
