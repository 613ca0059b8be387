import { createContext, useContext } from "react"
import type { NoteLayout } from "#data/objects/noteLayouts.ts"

/** The outline in which a row is drawn. */
interface OutlineContext {
  readonly pane: string
  /** Empty outside of an outline. */
  readonly objectId: string
  /** The `treeKey` of the shown part. */
  readonly tree: string
  readonly layout: NoteLayout
  /** The block that the pane is zoomed into. */
  readonly scope?: string | undefined
}

export const outlineContext = createContext<OutlineContext>({
  pane: "main",
  objectId: "",
  tree: "",
  layout: "outline",
})

export const useOutlineContext = (): OutlineContext => useContext(outlineContext)
