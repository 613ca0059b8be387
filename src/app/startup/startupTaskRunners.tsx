/**
 * The functions behind the tasks of the start-up. Most of them only start something in another
 * file.
 */
import { flushSync } from "react-dom"
import { createRoot } from "react-dom/client"
import { lazyComponent, startPreloading } from "#core/navigation/dialogs/lazyComponents.tsx"
import { handOffToApp } from "#core/navigation/links/linkSharing.ts"
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { relatedNotes } from "#core/navigation/notes/relatedNotes.ts"
import type { Router } from "#core/navigation/routes/createRouter.ts"
import { getRouter } from "#core/navigation/routes/router.ts"
import { routeUsageEvent } from "#core/navigation/routes/routes.ts"
import { initTheme } from "#core/navigation/theme/themeStore.ts"
import { loadCachedUserThemes } from "#core/navigation/theme/userThemeCache.ts"
import { cachedAccount, currentAccount } from "#data/account/account.ts"
import { isClientOutdated, markOutdatedAtGate } from "#data/api/clientVersion.ts"
import { readLocalAsset } from "#data/assets/assetFiles.ts"
import { startAssetUploads } from "#data/assets/assetUploads.ts"
import { startBodyUsage } from "#data/bodies/bodyUsage.ts"
import { watchTemplateBodies } from "#data/bodies/laterBodies.ts"
import { loadTaskLog, watchTaskLog } from "#data/objects/taskLogStore.ts"
import { startRemoteRefresh, watchOfficialTemplates } from "#data/remote/remoteRefresh.ts"
import { isBrowserOnline } from "#data/sync/browserOnline.ts"
import { startCollapseSync } from "#data/sync/collapseSync.ts"
import { currentSpaceId, syncDatabase } from "#data/sync/syncDatabase.ts"
import { startSyncStatus } from "#data/sync/syncStatusStore.ts"
import { takeFirstField } from "#editor/nextWord/firstField.ts"
import { watchExportJobs } from "#exports/exportJobs.ts"
import { watchImportJobs } from "#imports/importJobs.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { watchBlockLeave } from "#model/events/editEvents.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { outlineStore, whenNotesRead } from "#model/store/outlineStore.ts"
import { expectFirstLetters } from "#objects/page/firstLetters.ts"
import { followTimeZone } from "#settings/dialog/manualTimeZone.ts"
import { followReadingFont, readingFont } from "#settings/themes/readingFonts.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import {
  clientKind,
  inAppShell,
  inDesktopShell,
  isMacPlatform,
  markBooted,
} from "#shared/lib/platform.ts"
import { initServiceWorker } from "#shared/lib/pwa/registration.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { postToShell } from "#shared/lib/shellMessages.ts"
import { installTaskBlockSync } from "#tasks/blocks/taskBlocks.ts"
import { AppShell } from "../frame/AppShell.tsx"
import { ClientOutdatedDialog } from "../gates/ClientOutdatedDialog.tsx"
import { AppErrorBoundary } from "../gates/CrashScreen.tsx"
import { FirstSyncOverlay } from "../gates/FirstSyncOverlay.tsx"
import { SessionGuard } from "../gates/SessionGuard.tsx"
import { captureInstallOffer } from "../installOffer.ts"
import { startInstallNudge } from "../installPrompt.ts"
import { setEditorPageLive } from "../session/saveBeforeLeaving.ts"
import {
  installAccountHooks,
  installDesktopNavigation,
  installShellHook,
  loadShellBridge,
} from "../shell/windowHooks.ts"
import { startVersionCheck } from "../versionCheck.ts"
import { finishTexts } from "./finishTexts.ts"
import { firstLinesShown } from "./firstLines.ts"
import { followLanguage } from "./languageChoice.ts"
import { installModuleEffects } from "./moduleEffects.ts"
import { openDeviceData } from "./openDeviceData.tsx"
import type { StartupTaskName } from "./startupTasks.ts"
import type { StartupContext, StartupTaskRunner } from "./taskRunner.ts"

/**
 * Reads the store at the time of the call, so a note that arrived after the subscription is found
 * too.
 */
const dailyNoteDate = (objectId: string): string | null =>
  dailyNoteDay(outlineStore.getState().objects.get(objectId))

/**
 * Belongs to the module, so a second call of `watchRouteEvents` doesn't subscribe again and emit
 * each event twice.
 */
let watching = false

/** Tells the guides which pages the user opens. */
const watchRouteEvents = (router: Router): void => {
  if (watching) return
  watching = true
  // The function to unsubscribe isn't kept: the subscription lasts as long as the page.
  router.store.subscribe(({ shown }, previous) => {
    // The store also reports changes that don't open another page. Going from `/a` to `/a` with
    // other search parameters emits nothing, while the first route shown counts, because
    // `previous.shown` is still empty and its pathname undefined.
    if (!shown || shown.pathname === previous.shown?.pathname) return
    // Today is worked out for each event, so an application left open past midnight uses the new
    // day.
    const event = routeUsageEvent(shown.pathname, todayString(), dailyNoteDate)
    if (event) emitEvent(event.name, event.payload)
  })
}

/**
 * Kinds that are reported under their own name. Any other kind becomes "other", which keeps the
 * set of reported names fixed.
 */
const clients: ReadonlySet<string> = new Set(["web", "pwa", "ios", "android", "app"])

/**
 * The desktop shell is asked about first, so there `clientKind` has no say. Every desktop shell
 * that isn't on a Mac is reported as "windows"; elsewhere "pwa" stays "pwa" and an unlisted kind
 * becomes "other".
 */
const clientName = (): string => {
  if (inDesktopShell()) return isMacPlatform() ? "mac" : "windows"
  const kind = clientKind()
  return clients.has(kind) ? kind : "other"
}

/** Statistics for the developers. Failures are ignored. */
const countBodyUsage = (): void => {
  // The table lists this task with `abort`, so an error that left this function would end the
  // remaining start-up tasks just for the sake of statistics.
  try {
    startBodyUsage({
      userId: (currentAccount() ?? cachedAccount())?.user.id ?? "",
      client: clientName(),
      // Passed as a function, since the answer changes after the start: notes must not be held in
      // memory only, a first sync must have finished, and the browser must be online. The
      // comparison with `true` also turns an undefined `hasSynced` into a no.
      ready: () =>
        outlineStore.getState().saveState !== "memory" &&
        syncDatabase.currentStatus.hasSynced === true &&
        isBrowserOnline(),
      streams: () => syncDatabase.currentStatus.syncStreams,
      // Looks the object up on each call. An id that isn't in the store counts as no template.
      isTemplate: id =>
        outlineStore.getState().objects.get(id)?.objectClassId === classIds.template,
    })
  } catch {}
}

/**
 * Has to match the `font-family` of the font-face rules once quotes and outer spaces are removed.
 * If the font is renamed in the styles, nothing is deleted any more.
 */
const bundledEmojiFont = "Noto Color Emoji"

/**
 * Deletes the font-face rules of the bundled emoji font from a sheet or group, and calls itself
 * for groups inside it.
 */
const removeEmojiFaces = (rules: CSSStyleSheet | CSSGroupingRule): void => {
  // Goes backwards because `deleteRule` moves the later rules down by one. With matching rules at
  // 1 and 2, a forward loop would delete 1, find the second now at 1, and go on to 2 without
  // seeing it.
  for (let index = rules.cssRules.length - 1; index >= 0; index--) {
    const rule = rules.cssRules[index]!
    if (rule instanceof CSSGroupingRule) removeEmojiFaces(rule)
    else if (
      rule instanceof CSSFontFaceRule &&
      rule.style.getPropertyValue("font-family").replace(/["']/g, "").trim() === bundledEmojiFont
    ) {
      // Takes the index within `rules`, the sheet or group that directly holds the rule, which is
      // why the recursion passes the group on.
      rules.deleteRule(index)
    }
  }
}

/** Phones have emoji of their own, which load faster and look familiar there. */
const preferSystemEmoji = (): void => {
  // Covers the sheets attached at the time of the call; one added later keeps its faces. The
  // sheets must be readable by scripts, since `cssRules` throws for a sheet of another origin
  // loaded without CORS.
  for (const sheet of document.styleSheets) removeEmojiFaces(sheet)
}

/**
 * Puts `render` into the shared context. `drawGate` and `drawApplication` take it from there, so
 * this task has to come before both, as it does in the entry phase.
 */
const drawMainRoot: StartupTaskRunner = context => {
  // The page must already contain the element `root`; without it `createRoot` throws and the
  // start-up ends.
  const root = createRoot(document.getElementById("root")!)
  // Draws synchronously. For later visits Chromium stores the compiled form of all code that has
  // run before the first pause.
  context.render = view => flushSync(() => root.render(view))
}

/** In a React root of its own, above everything else. */
const drawOutdatedDialog = (): void => {
  // The element is a sibling of the main root. Whatever `context.render` draws, even null, leaves
  // this dialog in place.
  const element = document.createElement("div")
  document.body.append(element)
  createRoot(element).render(
    <TooltipProvider delay={0}>
      <ClientOutdatedDialog />
    </TooltipProvider>,
  )
}

/**
 * Loaded on demand, so a start that opens the notes doesn't have to download the gate screen.
 */
const GateScreen = lazyComponent(async () => (await import("../gates/GateScreen.tsx")).GateScreen)

/**
 * Draws the card that says why the notes can't be opened. It relies on `render` from
 * `drawMainRoot`, and on `blocked` being set before the boot phase.
 */
const drawGate = ({ blocked, render }: StartupContext): void => {
  // Its words stay for their owner.
  takeFirstField()?.remove()
  // Without a reason there is nothing to draw, but the first field has been removed by then.
  if (!blocked) return
  if (blocked.gate === "offline" && isClientOutdated()) {
    // The dialog for outdated clients says everything, so the page below is emptied.
    render(null)
    return
  }
  // The fields of `blocked`, `gate` and `me`, become the props of the screen.
  render(
    <TooltipProvider delay={0}>
      <GateScreen {...blocked} />
    </TooltipProvider>,
  )
}

/** Waits for the first lines, since its downloads would compete with them. */
const startOffline = (): void => void initServiceWorker(whenNotesRead().then(firstLinesShown))

const loadBlockTouch = async (): Promise<void> => {
  // Outside the app shell the module isn't even downloaded. Tasks of this phase aren't waited for,
  // so later ones may run before the touch handling is installed.
  if (inAppShell()) (await import("#outline/touch/blockTouch.ts")).installBlockTouch()
}

/** The delay before a tooltip appears. */
const tooltipDelay = 500

/**
 * The error boundary is outermost, so it also catches errors thrown while the overlay or the
 * session guard is drawn, not only those of the shell.
 */
const drawApplication = ({ render }: StartupContext): void => {
  // Has to come before `render`, which draws synchronously: when that call returns, the first
  // drawing is already over.
  expectFirstLetters()
  render(
    <AppErrorBoundary>
      <TooltipProvider delay={tooltipDelay}>
        <AppShell />
        <FirstSyncOverlay />
        <SessionGuard />
      </TooltipProvider>
    </AppErrorBoundary>,
  )
}

/** Null for tasks that do nothing in this build. */
export const startupTaskRunners: Readonly<Record<StartupTaskName, StartupTaskRunner | null>> = {
  "module-effects": installModuleEffects,
  language: followLanguage,
  "time-zone": followTimeZone,
  "account-check": installAccountHooks,
  "report-listeners": reporter.watchEarly,
  // The loader is handed over uncalled, so `initTheme` decides whether and when the cached themes
  // are read.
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
  "task-rows": () => {
    // An error here also skips `finishTexts`, and as the task is listed with `abort`, it isn't
    // swallowed by the runner.
    installTaskBlockSync()
    finishTexts()
  },
  "route-events": () => watchRouteEvents(getRouter()),
  "block-leave-events": () => watchBlockLeave(outlineStore),

  // Not awaited: the promise waits for the notes, which are opened by a later task.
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
  "account-prefs": async () => (await import("./syncAccountPrefs.ts")).syncAccountPrefs(),
  "asset-uploads": () => startAssetUploads(readLocalAsset),
  "task-log-load": loadTaskLog,
  "user-themes-load": async () =>
    (await import("#settings/themes/userThemes.ts")).userThemes.load(),
  "reading-font-load": readingFont.load,
  "ai-related-load": relatedNotes.load,
  // The promise is returned because the table marks this task with `wait`: the run of its phase
  // ends only after the guides have started.
  guides: async () => (await import("#guides/startGuides.ts")).startGuides(),

  "report-fallback": () => setTimeout(reporter.load, 10_000),
  "editor-render": drawApplication,
  "editor-booted": markBooted,
}
