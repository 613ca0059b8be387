/** Merges two notes, and updates the screens that show them. */
import { type MergeScreens, mergeWithUndo } from "#data/history/mergeWithUndo.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import type { StoreSnapshot } from "#model/objects/objectRecord.ts"
import type { MergeChoices } from "#model/snapshots/mergePlan.ts"
import type { HistoryEntry } from "#model/store/outlineState.ts"
import { showToast } from "#shared/lib/toasts.ts"
import {
  captureWorkspace,
  remapWorkspace,
  restoreWorkspace,
  type WorkspaceCapture,
} from "./workspaceTabs.ts"

const screens: MergeScreens<WorkspaceCapture> = {
  captureWorkspace,
  remapWorkspace,
  restoreWorkspace,
  tellKeptTags: names =>
    void showToast(
      translate("merge.tagChildrenLeft", {
        count: names.length,
        names: joinItems(names.slice(0, 3)),
      }),
      { duration: 8000 },
    ),
}

/**
 * Merges the source into the target. `before` is the state for which the user has seen the plan.
 */
export const mergeObjects = (
  before: StoreSnapshot,
  sourceId: string,
  targetId: string,
  choices: MergeChoices,
): Promise<HistoryEntry> => mergeWithUndo(before, sourceId, targetId, choices, screens)
