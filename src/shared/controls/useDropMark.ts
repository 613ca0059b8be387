import { type DragEvent, useEffect, useState } from "react"

/** For an element that shows as long as something it takes is dragged over it. */
export const useDropMark = () => {
  const [isMarked, setMarked] = useState(false)
  useEffect(() => {
    if (!isMarked) return
    const end = () => setMarked(false)
    addEventListener("dragend", end)
    return () => removeEventListener("dragend", end)
  }, [isMarked])
  const onDragLeave = (event: DragEvent): void => {
    const { currentTarget, relatedTarget, clientX, clientY } = event
    // Safari doesn't tell whether the drag only goes on to a part of the element.
    const next = relatedTarget ?? document.elementFromPoint(clientX, clientY)
    if (!currentTarget.contains(next as Node | null)) setMarked(false)
  }
  return { isMarked, setMarked, onDragLeave }
}
