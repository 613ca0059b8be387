import { useState } from "react"

/**
 * Tools that show under the pointer are drawn when it first comes, or the focus: a note may hold a
 * hundred pictures, and most of them are only looked at.
 */
export const useIsNear = () => {
  const [isNear, setNear] = useState(false)
  const onNear = () => setNear(true)
  return { isNear, approach: { onPointerEnter: onNear, onFocus: onNear } }
}
