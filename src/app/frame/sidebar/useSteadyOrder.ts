import { type FocusEvent, useState } from "react"

const goesOutside = ({ currentTarget, relatedTarget }: FocusEvent): boolean =>
  !currentTarget.contains(relatedTarget)

/**
 * Keeps a list in its order while the pointer or the focus is in it, so that nothing else comes under a
 * press. The handlers belong to the element around the rows.
 */
export const useSteadyOrder = (ids: readonly string[]) => {
  const [isPointedAt, setPointedAt] = useState(false)
  const [hasFocus, setFocus] = useState(false)
  const [order, setOrder] = useState(ids)
  const isHeld = isPointedAt || hasFocus
  if (!isHeld && order !== ids) setOrder(ids)
  const left = new Set(ids)
  return {
    ids: isHeld ? order.filter(id => left.has(id)) : ids,
    handlers: {
      onPointerEnter: () => setPointedAt(true),
      onPointerLeave: () => setPointedAt(false),
      onFocus: () => setFocus(true),
      onBlur: (event: FocusEvent) => goesOutside(event) && setFocus(false),
    },
  }
}
