/**
 * The bodies of blocks that hold outlines of their own. They draw panes, and panes draw rows, so
 * rows can't import them: each is put into this table once, when it is loaded.
 */
import type { ComponentType } from "react"

export interface NestedBodies {
  readonly Tabs?: ComponentType<{ readonly id: string }>
  readonly Embed?: ComponentType<{ readonly id: string }>
  /** Who refers to the block, under its row. */
  readonly References?: ComponentType<{
    readonly id: string
    /** The pane of the row. */
    readonly host: string
    readonly count: number
    readonly onClose: () => void
  }>
}

export let nestedBodies: NestedBodies = {}

export const setNestedBodies = (bodies: NestedBodies): void => {
  nestedBodies = { ...nestedBodies, ...bodies }
}
