import { cleanExports } from "#data/assets/assetFiles.ts"
import { openWorkspace } from "#data/open/openWorkspace.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import { OpenDatabaseFailedScreen } from "../gates/OpenDatabaseFailedScreen.tsx"
import { setEditorPageLive } from "../session/saveBeforeLeaving.ts"
import { type StartupTaskRunner, startupHalt } from "./taskRunner.ts"

/** Opens the notes, beginning with the one of the address; or says why that failed. */
export const openDeviceData: StartupTaskRunner = async ({ currentObjectId, render }) => {
  try {
    const outcome = await openWorkspace(currentObjectId() ?? "", { afterTemplates: cleanExports })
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
