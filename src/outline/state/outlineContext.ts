import { createContext, useContext } from "react"
import type { NoteLayout } from "#data/objects/noteLayouts.ts"

/** The outline that a row, or anything drawn inside one, belongs to. */
interface OutlineContext {
  readonly pane: string
  /** Empty outside of any outline. */
  readonly objectId: string
  /** The `treeKey` of the part that is shown. */
  readonly tree: string
  readonly layout: NoteLayout
  /** The block that it is zoomed into. */
  readonly scope?: string | undefined
}

export const outlineContext = createContext<OutlineContext>({
  pane: "main",
  objectId: "",
  tree: "",
  layout: "outline",
})

export const useOutlineContext = (): OutlineContext => useContext(outlineContext)
