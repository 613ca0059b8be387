import type { ComponentType } from "react"

/** Who refers to a block, under its row. It draws panes, and panes draw rows, so rows can't import it. */
export let ReferencePanel: ComponentType<{
  readonly id: string
  /** The pane of the row. */
  readonly host: string
  readonly count: number
  readonly onClose: () => void
}> | null = null

export const setReferencePanel = (panel: typeof ReferencePanel): void => {
  ReferencePanel = panel
}
