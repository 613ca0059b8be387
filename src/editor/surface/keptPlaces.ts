/**
 * Remembers places in texts for later, such as that of a paste whose code is still loading. Edits around a
 * place move it, like a caret.
 */
import type { Mappable } from "prosemirror-transform"
import type { EditingState } from "#model/store/outlineState.ts"
import { textStart } from "./editorText.ts"

export type TextPlace = Omit<EditingState, "caret"> & { readonly caret: number }

export interface KeptPlace<Place extends EditingState = EditingState> {
  /** Returns the present place and stops following it. */
  readonly take: () => Place
}

interface Kept {
  place: EditingState
}

const kept = new Set<Kept>()

/** Remembers a place. Text that is inserted right there comes behind it. */
export const keepPlace = <Place extends EditingState>(place: Place): KeptPlace<Place> => {
  const own = { place }
  kept.add(own)
  return {
    take: () => {
      kept.delete(own)
      return own.place
    },
  }
}

/** Moves the places in a text along with a change. Called by the editor. */
export const movePlaces = (
  { id, cell }: Pick<EditingState, "id" | "cell">,
  mapping: Mappable,
): void => {
  for (const own of kept) {
    const { place } = own
    const isThere = place.id === id && String(place.cell) === String(cell)
    if (!isThere || typeof place.caret !== "number") continue
    own.place = { ...place, caret: mapping.map(place.caret + textStart, -1) - textStart }
  }
}
