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

/** Prepares the first note while the user signs in. */
const prepareFirstNote = async () => {
  loadSections().catch(() => {})
  if (!isNewDevice) return
  try {
    await prepareSyncDatabase()
  } catch (error) {
    console.warn("[startup] no tables yet", error)
  }
}

/** Starts the application. Runs once per page, since every way back here reloads it. */
const bootApp = async (access: Promise<GateResult | null>): Promise<void> => {
  const router = createAppRouter()
  setRouter(router)
  const context: StartupContext = {
    render: () => {
      throw new Error("nothing can be drawn before the task ui-root")
    },
    // Read from the address itself, since the router doesn't know it yet after signing in on this
    // page.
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
    // The browser's back button may restore this page from before the sign-in.
    addEventListener("pageshow", ({ persisted }) => {
      if (persisted) reloadPage()
    })
    // Releases the database, since this page doesn't use it. The desktop application still needs
    // it, to ask which account may open the notes.
    if (!desktopBridge()?.signOut) await closeSyncDatabase()
    return
  }
  fillSlotRegistries()
  run("beforeOpen", "editor")
  // Not awaited, so that the application is drawn while its notes are still being opened.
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
