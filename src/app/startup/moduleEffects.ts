import { registerPreload } from "#core/navigation/dialogs/lazyComponents.tsx"
import { watchPanel } from "#core/navigation/tabs/panel.ts"
import { importsSettled, mediaInsertStore } from "#data/assets/importFiles.ts"
import { setMergeHooks } from "#data/history/mergeWithUndo.ts"
import { watchHistoryFailures } from "#data/history/transactionEntries.ts"
import { followLinkStyle } from "#data/prefs/editorPrefs.ts"
import { watchHeldRefresh } from "#data/remote/remoteRefresh.ts"
import { setAttachmentWrites } from "#data/saving/saveNow.ts"
import { installEditor } from "#editor/installEditor.ts"
import { setLeaveZoom, setOpenPartPane, setShowReselected } from "#model/store/outlineHooks.ts"
import { exposeStoreForDebug } from "#model/store/outlineStore.ts"
import { objectMergeHooks } from "#objects/merge/mergeHooks.ts"
import { leaveZoomForCaret, showReselectedSoon } from "#outline/commands/leaveZoom.ts"
import { runOutlineCommand } from "#outline/commands/runOutlineCommand.ts"
import { setOutlineCommands } from "#outline/state/outlineCommandsPort.ts"
import { openPartDrawer } from "#outline/state/partDrawers.ts"
import { followOwner, resumeExpiredSessions } from "../session/otherTabs.ts"

let installed = false

/** What the lower layers leave open, and subscriptions that hold for as long as the page. */
export const installModuleEffects = (): void => {
  if (installed) return
  installed = true
  installEditor()
  setOutlineCommands(runOutlineCommand)
  setOpenPartPane(openPartDrawer)
  setLeaveZoom(leaveZoomForCaret)
  setShowReselected(showReselectedSoon)
  watchHeldRefresh()
  watchHistoryFailures()
  watchPanel()
  followLinkStyle()
  exposeStoreForDebug()
  setAttachmentWrites({
    writing: () => mediaInsertStore.getState().pending > 0,
    settle: importsSettled,
  })
  setMergeHooks(objectMergeHooks)
  resumeExpiredSessions()
  followOwner()
  registerPreload(() => import("#data/store/snapshotWrites.ts"))
}
