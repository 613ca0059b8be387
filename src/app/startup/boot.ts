import { readAddress } from "#core/navigation/routes/createRouter.ts"
import { getRouter, setRouter } from "#core/navigation/routes/router.ts"
import { objectIdOfPath } from "#core/navigation/routes/routes.ts"
import { isNewDevice } from "#data/account/accountSwitch.ts"
import { prepareSyncDatabase } from "#data/open/openSyncDatabase.ts"
import { closeSyncDatabase } from "#data/sync/syncDatabase.ts"
import { setReloadAfterUpdate, setServerProbe } from "#model/i18n/LazyBoundary.tsx"
import { deployment } from "#shared/lib/buildInfo.ts"
import { desktopBridge } from "#shared/lib/platform.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { reloadAfterSave, reloadPage } from "../session/saveBeforeLeaving.ts"
import { isServerThere } from "../versionCheck.ts"
import { createAppRouter } from "./routeTable.tsx"
import { isSignInPage } from "./signInPage.ts"
import { fillSlotRegistries, loadSections } from "./slotRegistries.ts"
import { startupTaskRunners } from "./startupTaskRunners.tsx"
import { startupTasks } from "./startupTasks.ts"
import {
  type GateResult,
  runStartupTasks,
  runStartupTasksAsync,
  type StartupContext,
  type StartupPhase,
  type StartupProfile,
  selectStartupTasks,
} from "./taskRunner.ts"

const onStartupError = (error: unknown): void => {
  console.error("[startup]", error)
  reporter.reportError(error, { stage: "startup" })
}

/** What the first note needs is there when somebody has signed in. */
const prepareFirstNote = async () => {
  loadSections().catch(() => {})
  if (!isNewDevice) return
  try {
    await prepareSyncDatabase()
  } catch (error) {
    console.warn("[startup] no tables yet", error)
  }
}

/** Runs once for each page: every way back to the start reloads it. */
const bootApp = async (access: Promise<GateResult | null>): Promise<void> => {
  const router = createAppRouter()
  setRouter(router)
  const context: StartupContext = {
    render: () => {
      throw new Error("nothing can be drawn before the task ui-root")
    },
    // After a sign-in in this page, the router has yet to hear where it leads.
    currentObjectId: () => objectIdOfPath(readAddress(location.hash).pathname),
    blocked: null,
  }
  const select = (phases: StartupPhase | readonly StartupPhase[], profile?: StartupProfile) =>
    selectStartupTasks(startupTasks, phases, profile)
  const run = (phase: StartupPhase, profile?: StartupProfile) =>
    runStartupTasks(select(phase, profile), startupTaskRunners, context)

  run("entry")
  if (isSignInPage) void prepareFirstNote()
  context.blocked = await access
  if (context.blocked) {
    run("boot", "gate")
    // After a sign-in, the browser's Back may bring this page as it was.
    addEventListener("pageshow", ({ persisted }) => {
      if (persisted) reloadPage()
    })
    // At a gate nobody may use it. The desktop application has to ask it who may come in.
    if (!desktopBridge()?.signOut) await closeSyncDatabase()
    return
  }
  fillSlotRegistries()
  run("beforeOpen", "editor")
  // The application is drawn while its notes are still being opened.
  void runStartupTasksAsync(
    select(["open", "firstNote"], "editor"),
    startupTaskRunners,
    context,
    onStartupError,
  )
  run("mount", "editor")
}

export const startApplication = (access: Promise<GateResult | null>): void => {
  if (deployment.reportingDsn) {
    reporter.setLoader(async () => {
      const { initErrorReporting } = await import("../reporting/initErrorReporting.ts")
      return initErrorReporting(getRouter())
    })
  }
  setReloadAfterUpdate(() => void reloadAfterSave())
  setServerProbe(isServerThere)
  void bootApp(access)
}
