import { lazyComponent } from "#core/navigation/dialogs/lazyComponents.tsx"
import { mainNoteId } from "#core/navigation/notes/currentNote.ts"
import { isNewDevice } from "#data/account/accountSwitch.ts"
import { cleanExports } from "#data/assets/assetFiles.ts"
import { loadTaskLog } from "#data/objects/taskLogStore.ts"
import { openWorkspace } from "#data/open/openWorkspace.ts"
import { storedViews } from "#data/prefs/storedViews.ts"
import { isTodaysAddress } from "#editor/nextWord/firstField.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import { pause } from "#shared/lib/pause.ts"
import { setEditorPageLive } from "../session/saveBeforeLeaving.ts"
import { loadSections } from "./slotRegistries.ts"
import { type StartupTaskRunner, startupHalt } from "./taskRunner.ts"

/**
 * Browsers may run a page in advance while the user types its address. Until it is shown they start
 * no workers, and so no database.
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

/** Loaded in the background, since only the page for the health check needs it. */
const loadHealth = async () => {
  const load = async () => (await import("#health/healthScores.ts")).healthHistory.load()
  load().catch(() => {})
}

/**
 * On a slow connection the lines are shown without the sections after this time, though they may
 * move later.
 */
const longestWaitForSections = 3000

const loadPrefs = async () => (await import("./syncAccountPrefs.ts")).syncAccountPrefs()

/**
 * Loads what determines the height above the first line: the cards of a day, which show the log of
 * tasks, and on a new device whether properties are collapsed.
 */
const loadAboveLines = () =>
  Promise.race([
    Promise.allSettled([loadSections(), loadTaskLog(), isNewDevice && loadPrefs()]),
    pause(longestWaitForSections),
  ])

/** Opens the notes, beginning with the note in the address, or shows why that failed. */
export const openDeviceData: StartupTaskRunner = async ({ currentObjectId, render }) => {
  await pageShown()
  try {
    const outcome = await openWorkspace(currentObjectId() ?? "", {
      // If today's page is wanted, it is loaded without the home note before it.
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
