/*
 * Connects merges to the open tabs and the address, and shows a toast about tags whose children
 * were left.
 */
import type { MergeHooks } from "#data/undo/mergeHooks.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { showToast } from "#shared/lib/toasts.ts"
import {
  captureWorkspace,
  remapWorkspace,
  restoreWorkspace,
  type WorkspaceCapture,
} from "./workspaceTabs.ts"

/** Tabs and the address follow the notes that are merged. */
export const workspaceHooks: MergeHooks<WorkspaceCapture> = {
  captureWorkspace,
  remapWorkspace,
  restoreWorkspace,
  // The count is of all titles while the list stops at three, which keeps the toast short.
  tagChildrenLeft: titles =>
    void showToast(
      translate("merge.tagChildrenLeft", {
        count: titles.length,
        names: joinItems(titles.slice(0, 3)),
      }),
      { duration: 8000 },
    ),
}
