import type { ComponentType } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import type { DrawPart, RowContext } from "./rowKind.ts"

/** Loads when a note first shows it; until then the row is about as high as it will be. */
export const lazyPart = (load: () => Promise<ComponentType<RowContext>>): DrawPart => {
  const Part = lazyComponentKeepLoaded(load, ({ height }) => <div style={{ height }} />)
  return row => <Part {...row} />
}
