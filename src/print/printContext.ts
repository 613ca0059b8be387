import { createContext, useContext } from "react"
import type { BlockSpec } from "#model/blocks/block.ts"
import type { Objects } from "./printDocument.ts"

/** Values that all parts of a printed note need. */
export interface PrintContext {
  readonly noteId: string
  readonly objects: Objects
  /** The addresses of the pictures, by asset id. */
  readonly assets: ReadonlyMap<string, string>
  /**
   * The texts of embedded notes. Empty inside an embedded note, so that notes are only embedded one
   * level deep.
   */
  readonly embeds: ReadonlyMap<string, readonly BlockSpec[]>
  readonly documentLayout: boolean
}

const Context = createContext<PrintContext | null>(null)

export const PrintContextProvider = Context.Provider

export const usePrintContext = (): PrintContext => {
  const context = useContext(Context)
  if (!context) throw new Error("Outside of a printed note")
  return context
}
