import type { MouseEvent } from "react"

/** For `onMouseDown` of a button that leaves the caret where it is. */
export const keepFocus = (event: MouseEvent): void => event.preventDefault()
