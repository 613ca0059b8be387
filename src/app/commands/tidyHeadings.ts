/** Gives the headings of an outline the usual levels: sections first, their subsections below. */
import { isBodyLoading } from "#data/bodies/bodyLoading.ts"
import { noteLayoutOf } from "#data/objects/noteLayouts.ts"
import { offerUndo } from "#data/undo/undoToasts.ts"
import { objectParts, treeKey } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { hasParts } from "#model/objects/classRegistry.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { headingChanges } from "#model/ops/foldAndRepair.ts"
import { breakHistoryGroup, dispatchAllParts, outlineStore } from "#model/store/outlineStore.ts"
import { showToast } from "#shared/lib/toasts.ts"

const { getState } = outlineStore

/**
 * Each early return shows its own message and leaves the outline and the undo stack as they are.
 */
export const tidyHeadings = (objectId: string | null | undefined): void => {
  const { objects, trees } = getState()
  const object = objectId ? objects.get(objectId) : undefined
  if (!object || !isLive(object) || !hasParts(object.objectClassId)) {
    showToast(translate("tidyHeadings.notHere"))
    return
  }
  if (noteLayoutOf(object.id) === "document") {
    showToast(translate("tidyHeadings.outlineOnly"))
    return
  }
  // Has to come before the counting: a part without a tree adds 0 there, so a note that is still
  // loading could pass for a tidy one.
  if (isBodyLoading(object.id)) {
    showToast(translate("errors.bodyNotCached"))
    return
  }
  const count = objectParts.reduce((sum, part) => {
    const tree = trees.get(treeKey(object.id, part))
    return sum + (tree ? headingChanges(tree).length : 0)
  }, 0)
  if (count === 0) {
    showToast(translate("tidyHeadings.already"))
    return
  }
  // Ends the current group of the history first, so that the tidying doesn't join the edits before
  // it and undoing it leaves those alone.
  breakHistoryGroup()
  dispatchAllParts(object.id, { type: "normalizeHeadings" })
  // Needs a fresh state, as the one read at the top is from before the dispatch. The message holds
  // this very step, so it still means the tidying after later edits.
  const step = getState().undoStack.at(-1)
  if (step) offerUndo(translate("tidyHeadings.done", { count }), step, { kind: "success" })
}
