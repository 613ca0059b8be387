import type { SyntheticEvent } from "react"

/** For `onMouseDown` of media: the row below would start editing the caption. */
export const stopPress = (event: SyntheticEvent): void => event.stopPropagation()
