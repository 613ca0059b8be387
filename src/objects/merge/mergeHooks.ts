/** What a merge says and shows while it runs, and after it. */
import { mergeFailureStore } from "#core/navigation/dialogs/dialogStores.ts"
import type { MergeHooks } from "#data/history/mergeWithUndo.ts"
import { toIssue } from "#model/errors/appError.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { showToast } from "#shared/lib/toasts.ts"
import {
  captureWorkspace,
  remapWorkspace,
  restoreWorkspace,
  type WorkspaceCapture,
} from "./workspaceTabs.ts"

/**
 * The capture type ties the three workspace functions together: what the first one returns is what
 * the last one takes, both as the state to go back to and as the state that was left.
 */
export const objectMergeHooks: MergeHooks<WorkspaceCapture> = {
  captureWorkspace,
  remapWorkspace,
  restoreWorkspace,
  historyFailed: error => mergeFailureStore.setState({ error: toIssue(error) }),
  // The count covers all the names, but the text lists at most three: five names give a count of 5
  // and the first three names.
  tagChildrenLeft: names =>
    void showToast(
      translate("merge.tagChildrenLeft", {
        count: names.length,
        names: joinItems(names.slice(0, 3)),
      }),
      { duration: 8000 },
    ),
  copy: {
    applying: (source, target) => translate("merge.applying", { source, target }),
    saving: () => translate("merge.saving"),
    branch: title => translate("merge.branch", { title }),
  },
  errors: { invalid: "merge.invalid", busy: "merge.busy", writing: "merge.saveFirst" },
}
