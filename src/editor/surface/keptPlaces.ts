/**
 * Places in texts that are meant for later, as that of a paste whose code is still on its way. What is
 * written around a place moves it along, as it does the caret.
 */
import type { Mappable } from "prosemirror-transform"
import type { EditingState } from "#model/store/outlineState.ts"
import { textStart } from "./editorText.ts"

export type TextPlace = Omit<EditingState, "caret"> & { readonly caret: number }

export interface KeptPlace<Place extends EditingState = EditingState> {
  /** Where it is by now; from then on it is nobody's. */
  readonly take: () => Place
}

interface Kept {
  place: EditingState
}

const kept = new Set<Kept>()

/** What is written right there comes behind it. */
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

/** For the editor, which alone knows what it does to a text. */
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
