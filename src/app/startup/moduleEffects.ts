/*
 * Joins the layers when the application starts: it hands the outline's command runner, the merge
 * hooks and the like to setters in lower layers, starts the watchers, and registers what to load
 * ahead. A flag in the module lets this happen once per page, since nothing here is kept that
 * could end a subscription.
 */
import { registerPreload } from "#core/navigation/dialogs/lazyComponents.tsx"
import { dropLatePresses } from "#core/navigation/links/latePresses.ts"
import { watchPanel } from "#core/navigation/tabs/panel.ts"
import { followLinkStyle } from "#data/prefs/editorPrefs.ts"
import { watchHeldRefresh } from "#data/remote/remoteRefresh.ts"
import { setMergeHooks } from "#data/undo/mergeHooks.ts"
import { watchHistoryFailures } from "#data/undo/undoToasts.ts"
import { installEditor } from "#editor/installEditor.ts"
import { setShowRestored } from "#model/store/outlineHooks.ts"
import { exposeStoreForDebug } from "#model/store/outlineStore.ts"
import { workspaceHooks } from "#objects/merge/workspaceHooks.ts"
import { showRestored } from "#outline/commands/leaveZoom.ts"
import { runOutlineCommand } from "#outline/commands/runOutlineCommand.ts"
import { setOutlineCommands } from "#outline/state/outlineCommandsPort.ts"
import { followOwner, resumeExpiredSessions } from "../session/otherTabs.ts"
import { loadOtherTexts } from "./languageChoice.ts"

let installed = false

/** Fills what lower layers leave open, and starts subscriptions that last as long as the page. */
export const installModuleEffects = (): void => {
  if (installed) return
  // Set before the work, so a second call returns even if the first one threw halfway.
  installed = true
  installEditor()
  setOutlineCommands(runOutlineCommand)
  setShowRestored(showRestored)
  setMergeHooks(workspaceHooks)
  watchHeldRefresh()
  watchHistoryFailures()
  watchPanel()
  dropLatePresses()
  followLinkStyle()
  exposeStoreForDebug()
  resumeExpiredSessions()
  followOwner()
  // Passed as a function, so the import doesn't begin on this line.
  registerPreload(() => import("#data/store/snapshotWrites.ts"))
  registerPreload(loadOtherTexts)
}
