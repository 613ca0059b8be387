import { storedViews } from "#collections/views/viewLists.ts"
import { lazyComponent } from "#core/navigation/dialogs/lazyComponents.tsx"
import { mainNoteId } from "#core/navigation/notes/currentNote.ts"
import { isNewDevice } from "#data/account/accountSwitch.ts"
import { cleanExports } from "#data/assets/assetFiles.ts"
import { openWorkspace } from "#data/open/openWorkspace.ts"
import { isTodaysAddress } from "#editor/surface/firstField.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import { pause } from "#shared/lib/pause.ts"
import { loadTaskLog } from "#tasks/taskLog.ts"
import { setEditorPageLive } from "../session/saveBeforeLeaving.ts"
import { loadSections } from "./slotRegistries.ts"
import { type StartupTaskRunner, startupHalt } from "./taskRunner.ts"

/**
 * While somebody types the address, a browser may already run the page. Until it shows the browser starts
 * none of its workers, and so no database.
 */
const pageShown = async (): Promise<void> => {
  if (!("prerendering" in document) || !document.prerendering) return
  await new Promise(resolve =>
    document.addEventListener("prerenderingchange", resolve, { once: true }),
  )
}

const OpenDatabaseFailedScreen = lazyComponent(
  async () => (await import("../gates/OpenDatabaseFailedScreen.tsx")).OpenDatabaseFailedScreen,
)

/** Nobody waits for it but its page. */
const loadHealth = async () => {
  const load = async () => (await import("#health/healthScores.ts")).healthHistory.load()
  load().catch(() => {})
}

/** On a line that hardly moves, the lines are worth more than their standing still. */
const longestWaitForSections = 3000

const loadPrefs = async () => (await import("./syncAccountPrefs.ts")).syncAccountPrefs()

/**
 * The cards of a day stand above its lines, and the tasks done on it are in the log. A new device
 * doesn't know yet whether property tables are folded.
 */
const loadAboveLines = () =>
  Promise.race([
    Promise.allSettled([loadSections(), loadTaskLog(), isNewDevice && loadPrefs()]),
    pause(longestWaitForSections),
  ])

/** Opens the notes, beginning with the one of the address; or says why that failed. */
export const openDeviceData: StartupTaskRunner = async ({ currentObjectId, render }) => {
  await pageShown()
  try {
    const outcome = await openWorkspace(currentObjectId() ?? "", {
      // Nobody should wait for the home note first who wants to see today's.
      noteInView: mainNoteId,
      day: isTodaysAddress(location.hash) ? todayString() : null,
      aboveLines: loadAboveLines,
      afterTemplates: cleanExports,
      featureSettings: { beforeLayouts: [storedViews.load], afterLayouts: [loadHealth] },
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
