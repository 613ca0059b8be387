import { type RefObject, type SyntheticEvent, useEffect, useState } from "react"

/**
 * Tools that show under the pointer are drawn when it first comes, or the focus: a note may hold a
 * hundred pictures, and most of them are only looked at.
 */
export const useIsNear = () => {
  const [isNear, setNear] = useState(false)
  const onNear = () => setNear(true)
  return { isNear, approach: { onPointerEnter: onNear, onFocus: onNear } }
}

/** For `onMouseDown` of media: the row below would start editing the caption. */
export const stopPress = (event: SyntheticEvent): void => event.stopPropagation()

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
