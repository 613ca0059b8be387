import { createContext, useContext } from "react"
import type { BlockSpec } from "#model/blocks/block.ts"
import type { Objects } from "./printDocument.ts"

/** What the parts of a printed note share. */
export interface PrintContext {
  readonly noteId: string
  readonly objects: Objects
  /** The addresses of the pictures by their asset ids. */
  readonly assets: ReadonlyMap<string, string>
  /** Empty inside of an embedded note, so that embedding ends there. */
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
