import { outlineStore } from "#model/store/outlineStore.ts"
import type { BlockHit } from "#shared/objectDisplay/groupHits.ts"

/**
 * A hit that somebody writes in stays until the caret leaves it, also when the link is typed away:
 * the line must not vanish under one's hands.
 */
export const keepEditedHits = (
  next: readonly BlockHit[],
  previous: readonly BlockHit[],
  paneOf: (hit: BlockHit) => string,
): readonly BlockHit[] => {
  const editedPane = outlineStore.getState().editing?.pane
  const ids = new Set(next.map(({ block }) => block.id))
  return [...next, ...previous.filter(hit => !ids.has(hit.block.id) && paneOf(hit) === editedPane)]
}
