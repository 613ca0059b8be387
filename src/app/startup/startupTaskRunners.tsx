/** What each task of the start-up does. Most of them only switch on something that others own. */
import { createRoot } from "react-dom/client"
import { lazyComponent, startPreloading } from "#core/navigation/dialogs/lazyComponents.tsx"
import { handOffToApp } from "#core/navigation/links/linkSharing.ts"
import { relatedNotes } from "#core/navigation/notes/relatedNotes.ts"
import { getRouter } from "#core/navigation/routes/router.ts"
import { initTheme } from "#core/navigation/theme/themeStore.ts"
import { loadCachedUserThemes } from "#core/navigation/theme/userThemeCache.ts"
import { cachedAccount, currentAccount } from "#data/account/account.ts"
import { isClientOutdated, markOutdatedAtGate } from "#data/api/clientVersion.ts"
import { readLocalAsset } from "#data/assets/assetFiles.ts"
import { startAssetUploads } from "#data/assets/assetUploads.ts"
import { watchTemplateBodies } from "#data/bodies/laterBodies.ts"
import { startRemoteRefresh, watchOfficialTemplates } from "#data/remote/remoteRefresh.ts"
import { startCollapseSync } from "#data/sync/collapseSync.ts"
import { currentSpaceId } from "#data/sync/currentSpace.ts"
import { startSyncStatus } from "#data/sync/syncStatusStore.ts"
import { watchExportJobs } from "#exports/exportJobs.ts"
import { watchImportJobs } from "#imports/importJobs.ts"
import { watchBlockLeave } from "#model/events/editEvents.ts"
import { notesRead } from "#model/store/notesRead.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { followTimeZone } from "#settings/dialog/manualTimeZone.ts"
import { followReadingFont, readingFont } from "#settings/themes/readingFonts.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import { inAppShell, markBooted } from "#shared/lib/platform.ts"
import { initServiceWorker } from "#shared/lib/pwa/registration.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { postToShell } from "#shared/lib/shellMessages.ts"
import { installTaskBlockSync } from "#tasks/blocks/taskBlockSync.ts"
import { loadTaskLog, watchTaskLog } from "#tasks/log/taskLog.ts"
import { AppShell } from "../frame/AppShell.tsx"
import { ClientOutdatedDialog } from "../gates/ClientOutdatedDialog.tsx"
import { FirstSyncOverlay } from "../gates/FirstSyncOverlay.tsx"
import { SessionGuard } from "../gates/SessionGuard.tsx"
import { captureInstallOffer, startInstallNudge } from "../installPrompt.ts"
import { AppErrorBoundary } from "../reporting/AppErrorBoundary.tsx"
import { setEditorPageLive } from "../session/saveBeforeLeaving.ts"
import {
  installAccountHooks,
  installDesktopNavigation,
  installShellHook,
  loadShellBridge,
} from "../shell/windowHooks.ts"
import { startVersionCheck } from "../versionCheck.ts"
import { countBodyUsage } from "./countBodyUsage.ts"
import { firstLinesShown } from "./firstLines.ts"
import { followLanguage } from "./language.ts"
import { installModuleEffects } from "./moduleEffects.ts"
import { openDeviceData } from "./openDeviceData.tsx"
import { watchRouteEvents } from "./routeEvents.ts"
import type { StartupTaskName } from "./startupTasks.ts"
import { preferSystemEmoji } from "./systemEmoji.ts"
import type { StartupContext, StartupTaskRunner } from "./taskRunner.ts"

const drawMainRoot: StartupTaskRunner = context => {
  const root = createRoot(document.getElementById("root")!)
  context.render = view => root.render(view)
}

/** In a root of its own, above whatever the main one shows. */
const drawOutdatedDialog = (): void => {
  const element = document.createElement("div")
  document.body.append(element)
  createRoot(element).render(
    <TooltipProvider delay={0}>
      <ClientOutdatedDialog />
    </TooltipProvider>,
  )
}

const GateScreen = lazyComponent(async () => (await import("../gates/GateScreen.tsx")).GateScreen)

const drawGate = ({ blocked, render }: StartupContext): void => {
  if (!blocked) return
  if (blocked.gate === "offline" && isClientOutdated()) {
    // The dialog says it all; this takes away what the page showed while it waited.
    render(null)
    return
  }
  render(
    <TooltipProvider delay={0}>
      <GateScreen {...blocked} />
    </TooltipProvider>,
  )
}

/** Its downloads would take the connections that the first note needs. */
const startOffline = (): void => void initServiceWorker(notesRead().then(firstLinesShown))

const loadBlockTouch = async (): Promise<void> => {
  if (inAppShell()) (await import("#outline/touch/blockTouch.ts")).installBlockTouch()
}

/** How long the pointer rests before a tooltip comes. */
const tooltipDelay = 500

const drawApplication = ({ render }: StartupContext): void =>
  render(
    <AppErrorBoundary>
      <TooltipProvider delay={tooltipDelay}>
        <AppShell />
        <FirstSyncOverlay />
        <SessionGuard />
      </TooltipProvider>
    </AppErrorBoundary>,
  )

/** Null: this build has nothing to start at that point. */
export const startupTaskRunners: Readonly<Record<StartupTaskName, StartupTaskRunner | null>> = {
  "module-effects": installModuleEffects,
  language: followLanguage,
  "time-zone": followTimeZone,
  "account-check": installAccountHooks,
  "report-listeners": reporter.watchEarly,
  theme: () => initTheme(loadCachedUserThemes),
  "reading-font-cache": followReadingFont,
  "install-prompt": captureInstallOffer,
  "ui-root": drawMainRoot,
  "outdated-dialog": drawOutdatedDialog,
  "system-emoji": () => inAppShell() && preferSystemEmoji(),

  "gate-tell-shell": ({ blocked }) => postToShell({ type: "gate", gate: blocked?.gate }),
  "gate-outdated-flag": markOutdatedAtGate,
  "gate-render": drawGate,
  "gate-booted": markBooted,
  "boot-report-soon": () => setTimeout(reporter.load),
  "gate-analytics": null,
  "boot-analytics-soon": null,

  "editor-page": () => setEditorPageLive(true),
  "hand-off": handOffToApp,
  "version-check": startVersionCheck,
  offline: startOffline,
  "tell-opening": () => postToShell({ type: "opening" }),
  "report-user": () => reporter.setUser((currentAccount() ?? cachedAccount())?.user.id ?? null),
  "block-touch": loadBlockTouch,
  "install-nudge": startInstallNudge,
  "task-rows": installTaskBlockSync,
  "route-events": () => watchRouteEvents(getRouter()),
  "block-leave-events": () => watchBlockLeave(outlineStore),

  // Its promise waits for the notes, which nobody would open then.
  "router-load": () => void getRouter().load(),
  "open-db": openDeviceData,

  "report-space": () => reporter.setSpace(currentSpaceId()),
  "report-load": reporter.load,
  "preload-later": () => void firstLinesShown().then(startPreloading),
  "analytics-start": null,
  "analytics-load": null,
  "shell-hook": installShellHook,
  "desktop-navigation": installDesktopNavigation,
  "shell-bridge": loadShellBridge,
  "remote-changes": startRemoteRefresh,
  "task-log-watch": watchTaskLog,
  "user-themes-watch": async () =>
    (await import("#settings/themes/userThemes.ts")).userThemes.watch(),
  "reading-font-watch": readingFont.watch,
  "ai-related-watch": relatedNotes.watch,
  "collapse-sync": startCollapseSync,
  "sync-status": startSyncStatus,
  "official-templates": watchOfficialTemplates,
  "template-bodies": watchTemplateBodies,
  exports: watchExportJobs,
  imports: watchImportJobs,
  "body-usage": countBodyUsage,
  "account-prefs": async () => (await import("./accountPrefs.ts")).syncAccountPrefs(),
  "asset-uploads": () => startAssetUploads(readLocalAsset),
  "task-log-load": loadTaskLog,
  "user-themes-load": async () =>
    (await import("#settings/themes/userThemes.ts")).userThemes.load(),
  "reading-font-load": readingFont.load,
  "ai-related-load": relatedNotes.load,
  guides: async () => (await import("#guides/startGuides.ts")).startGuides(),

  "report-fallback": () => setTimeout(reporter.load, 10_000),
  "editor-render": drawApplication,
  "editor-booted": markBooted,
}
