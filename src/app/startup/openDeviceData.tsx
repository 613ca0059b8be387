import { readStoredViews } from "#collections/views/storedViews.ts"
import { lazyComponent } from "#core/navigation/dialogs/lazyComponents.tsx"
import { mainNoteId } from "#core/navigation/notes/currentNote.ts"
import { cleanExports } from "#data/assets/assetFiles.ts"
import { openWorkspace } from "#data/open/openWorkspace.ts"
import { beginFirstSync, endFirstSync, updateFirstSync } from "#data/sync/firstSync.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import { pause } from "#shared/lib/pause.ts"
import { loadTaskLog } from "#tasks/log/taskLog.ts"
import { reloadPage, setEditorPageLive } from "../session/saveBeforeLeaving.ts"
import { checkAccess } from "./checkAccess.ts"
import { isPrerendering } from "./prerendering.ts"
import { loadSections } from "./slotRegistries.ts"
import { type GateResult, type StartupTaskRunner, startupHalt } from "./taskRunner.ts"

const OpenDatabaseFailedScreen = lazyComponent(
  async () => (await import("../gates/OpenDatabaseFailedScreen.tsx")).OpenDatabaseFailedScreen,
)

/** Nobody waits for it but its page. */
const loadHealth = async () => {
  const load = async () => (await import("#settings/health/healthHistory.ts")).loadHealthHistory()
  load().catch(() => {})
}

/** On a line that hardly moves, the lines are worth more than their standing still. */
const longestWaitForSections = 3000

/** The cards of a day stand above its lines, and the tasks done on it are in the log. */
const loadAboveLines = () =>
  Promise.race([Promise.allSettled([loadSections(), loadTaskLog()]), pause(longestWaitForSections)])

const askAgainMs = 3000

const unreachable = {
  connected: false,
  connecting: false,
  downloadError: new Error("the server names no account"),
  downloadProgress: null,
}

/**
 * Whoever has just signed in may be writing already when the line breaks. The page stays, since without a
 * server no other would come in its place.
 */
const askUntilAnswered = async (): Promise<GateResult | null> => {
  beginFirstSync("newDevice")
  for (;;) {
    updateFirstSync(unreachable)
    await pause(askAgainMs)
    const gate = await checkAccess()
    if (gate?.gate === "offline") continue
    endFirstSync()
    return gate
  }
}

/** Opens the notes, beginning with the one of the address; or says why that failed. */
export const openDeviceData: StartupTaskRunner = async ({ access, currentObjectId, render }) => {
  // There is time while somebody signs in.
  if (isPrerendering()) loadSections().catch(() => {})
  const letIn = access.then(async answer => {
    const gate = answer?.gate === "offline" ? await askUntilAnswered() : answer
    if (!gate) return undefined
    // Somebody signed in and may not come in all the same: another start says why.
    reloadPage()
    return new Promise(() => {})
  })
  try {
    const outcome = await openWorkspace(currentObjectId() ?? "", {
      letIn,
      // Nobody should wait for the home note first who wants to see today's.
      noteInView: mainNoteId,
      aboveLines: loadAboveLines,
      afterTemplates: cleanExports,
      featureSettings: { beforeLayouts: [readStoredViews], afterLayouts: [loadHealth] },
    })
    if (outcome.ok) return undefined
    setEditorPageLive(false)
    render(
      <TooltipProvider delay={0}>
        <OpenDatabaseFailedScreen failure={outcome.failure} />
      </TooltipProvider>,
    )
    return startupHalt
  } catch (error) {
    setEditorPageLive(false)
    throw error
  }
}
