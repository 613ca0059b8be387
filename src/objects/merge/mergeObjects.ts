/** Merging two notes, with what the screens show of it. */
import { mergeFailureStore } from "#core/navigation/dialogs/dialogStores.ts"
import { type MergeScreens, mergeWithUndo } from "#data/history/mergeWithUndo.ts"
import { toIssue } from "#model/errors/appError.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import type { StoreSnapshot } from "#model/objects/objectRecord.ts"
import type { MergeChoices } from "#model/snapshots/mergePlan.ts"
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
  historyFailed: error => mergeFailureStore.setState({ error: toIssue(error) }),
  tagChildrenLeft: names =>
    void showToast(
      translate("merge.tagChildrenLeft", {
        count: names.length,
        names: joinItems(names.slice(0, 3)),
      }),
      { duration: 8000 },
    ),
}

/** Puts the source into the target. `before` is what the user was shown the plan of. */
export const mergeObjects = (
  before: StoreSnapshot,
  sourceId: string,
  targetId: string,
  choices: MergeChoices,
): Promise<void> => mergeWithUndo(before, sourceId, targetId, choices, screens)
