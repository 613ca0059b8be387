/*
 * Prepares error reporting and the reload after an update, then boots the app with the still
 * pending `access` result.
 */
import { getRouter } from "#core/navigation/routes/router.ts"
import { setReloadAfterUpdate } from "#model/i18n/LazyBoundary.tsx"
import { deployment } from "#shared/lib/buildInfo.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { reloadAfterSave } from "./session/saveBeforeLeaving.ts"
import { bootApp } from "./startup/boot.ts"
import type { GateResult } from "./startup/taskRunner.ts"

export const startApplication = (access: Promise<GateResult | null>): void => {
  if (deployment.reportingDsn) {
    // The reporting code is imported when the loader runs, not at startup; without a
    // `reportingDsn` no loader is set.
    reporter.setLoader(async () => {
      const { initErrorReporting } = await import("./reporting/initErrorReporting.ts")
      return initErrorReporting(getRouter())
    })
  }
  setReloadAfterUpdate(() => void reloadAfterSave())
  void bootApp(access)
}
