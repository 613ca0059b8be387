/** Merges, moves and renames several tags at once. */
import { openObjectMerge } from "#core/navigation/dialogs/dialogStores.ts"
import { loadedObject } from "#data/objects/findObjects.ts"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { loadMergeSnapshot, mergeWithUndo } from "#data/undo/mergeWithUndo.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { defaultMergeChoices, planMerge } from "#model/snapshots/mergePlan.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { splitTitlePath } from "#model/titles/titleKeys.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"
import { tagHierarchy, tagSubtree } from "./tagUsage.ts"

/**
 * Looks the object up anew on each call, because the edits here wait between steps and a tag may
 * be gone by then. It doesn't check that the object is a tag.
 */
const liveTag = (id: string) => {
  const tag = loadedObject(id)
  return tag && isLive(tag) ? tag : undefined
}

/**
 * Reports each finished merge through `onMerged` instead of returning a total, so the caller still
 * knows the count if a later merge throws.
 */
const mergeEach = async (
  sourceIds: readonly string[],
  targetId: string,
  onMerged: () => void,
): Promise<void> => {
  // Strictly one after the other: each snapshot is loaded after the previous merge has finished,
  // so that its result can be seen.
  for (const id of sourceIds) {
    if (id === targetId || !liveTag(id) || !liveTag(targetId)) continue
    const snapshot = await loadMergeSnapshot(id, targetId)
    const plan = planMerge(snapshot, id, targetId)
    if (!plan) continue
    if (plan.aliasConflicts.length || plan.conflicts.length || plan.embeds.length) {
      // The user has to decide about this merge. The other tags wait, since
      // their merges may depend on it.
      openObjectMerge(id, targetId)
      return
    }
    // The defaults are enough here, as plans with conflicts or embeds have returned above.
    await mergeWithUndo(snapshot, id, targetId, defaultMergeChoices)
    onMerged()
  }
}

/** Resolves to the number of merged tags. */
export const mergeTags = async (
  sourceIds: readonly string[],
  targetId: string,
): Promise<number> => {
  // Survives a failure halfway: if the third of five merges throws, both the error and the message
  // for 2 merged tags appear, and 2 is returned.
  let count = 0
  try {
    await mergeEach(sourceIds, targetId, () => count++)
  } catch (error) {
    toastFailure(error)
  }
  if (count) showToast(translate("tagList.merged", { count }))
  return count
}

/** The tags that don't lie below another tag of the list. Tags below them move along. */
const topmostOf = (ids: readonly string[]): string[] => {
  // Walks up all levels, not just one. With `a` and `a/b/c` chosen, `a/b/c` is dropped even though
  // `a/b` isn't in the list.
  const { parent } = tagHierarchy(outlineStore.getState().objects)
  const isBelowOther = (id: string): boolean => {
    const above = parent.get(id)
    return above !== undefined && (ids.includes(above) || isBelowOther(above))
  }
  return ids.filter(id => !isBelowOther(id))
}

/** Moves tags under another one, or to the top level for null. Resolves to the number of moved tags. */
export const moveTags = async (
  ids: readonly string[],
  targetId: string | null,
): Promise<number> => {
  if (targetId && !liveTag(targetId)) return 0
  let count = 0
  let skipped = 0
  const stepKey = crypto.randomUUID()
  for (const id of topmostOf(ids)) {
    const tag = liveTag(id)
    if (!tag) continue
    // Read again in each round, since the previous move has changed titles and with them the
    // levels.
    const { objects } = outlineStore.getState()
    // The subtree includes the tag itself, so this refuses a move below itself as well as below
    // one of its descendants.
    if (targetId && tagSubtree(tagHierarchy(objects), id).includes(targetId)) {
      skipped++
      continue
    }
    // Only the last step of the path is kept: `a/b` moved under `c` becomes `c/b`, and `b` at the
    // top level.
    const { leaf } = splitTitlePath(tag.title)
    const title = targetId ? `${liveTag(targetId)!.title}/${leaf}` : leaf
    // A tag that is already in place counts neither as moved nor as skipped.
    if (title === tag.title) continue
    if (await updateObjectFields(id, { title, stepKey })) count++
    else skipped++
  }
  showToast(
    skipped
      ? translate("tagList.movedSkipped", { count, skipped })
      : translate("tagList.moved", { count }),
  )
  return count
}

/**
 * Drops empty steps and the spaces around each one: ` a / / b ` becomes `a/b`.
 */
const cleanTagPath = (title: string): string =>
  title
    .split("/")
    .map(step => step.trim())
    .filter(Boolean)
    .join("/")

/**
 * False means that nothing was saved, but a message appears only if the update was refused. An
 * empty or unchanged name ends silently.
 */
export const renameTag = async (id: string, text: string): Promise<boolean> => {
  const title = cleanTagPath(text)
  if (!title || title === loadedObject(id)?.title) return false
  const isSaved = await updateObjectFields(id, { title })
  if (!isSaved) showErrorToast(translate("tagList.renameConflict", { name: title }))
  return isSaved
}
