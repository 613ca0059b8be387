/*
 * Blocks the app once the store says that this client is outdated, and tells the user how to get
 * the new version. outdatedClientScreen turns the platform, the stage and the atGate flag into a
 * plain object of translation keys, which the dialog draws. On the web the user saves and reloads
 * with a button. In a native shell the dialog notifies the shell if it can be told, then redraws
 * every second, because the stage is computed from the time since the store's at.
 */
import { Info, LoaderCircle } from "lucide-react"
import { Fragment, useEffect, useState } from "react"
import {
  clientVersionStore,
  type OutdatedPlatform,
  type OutdatedStage,
  outdatedStage,
} from "#data/api/clientVersion.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate, translateObject } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import {
  desktopBridge,
  inAppShell,
  isIosShell,
  isMacPlatform,
  shellApiLevel,
} from "#shared/lib/platform.ts"
import { updateServiceWorkerNow } from "#shared/lib/pwa/registration.ts"
import { postToShell } from "#shared/lib/shellMessages.ts"
import { useTicking } from "#shared/lib/useTicking.ts"
import { reloadPage, saveForClose, saveThen } from "../session/saveBeforeLeaving.ts"
import { BlockingOverlay } from "./BlockingOverlay.tsx"
import { GateCard } from "./GateCard.tsx"

/**
 * Tests the desktop bridge before the app shell. Anything with a bridge that is not a Mac counts
 * as windows, and an app shell that is not iOS counts as android.
 */
const outdatedPlatform = (): OutdatedPlatform => {
  if (desktopBridge()) return isMacPlatform() ? "mac" : "windows"
  if (inAppShell()) return isIosShell() ? "ios" : "android"
  return "web"
}

/**
 * A desktop shell can be told only if its bridge has feOutdated; an app shell needs API level 3,
 * so level 2 gets no message.
 */
const canTellShellOutdated = (): boolean => {
  const desktop = desktopBridge()
  return desktop ? Boolean(desktop.feOutdated) : inAppShell() && shellApiLevel() >= 3
}

/**
 * Lives in the module, so mounting the dialog again doesn't send the message twice. It stays false
 * for a shell that can't be told.
 */
let told = false

/** Asks the native shell, once per page, to get the new version. */
const tellShellOutdated = (): void => {
  if (told || !canTellShellOutdated()) return
  told = true
  const desktop = desktopBridge()
  if (desktop) desktop.feOutdated?.()
  else postToShell({ type: "outdated" })
}

type OutdatedKey = Extract<MessageKey, `clientVersion.outdated.${string}`>

/** The texts of the dialog, as translation keys. */
interface OutdatedClientScreen {
  readonly stage: OutdatedStage
  readonly badge: OutdatedKey
  readonly title: OutdatedKey
  /**
   * When this is null, the safe text moves up into the hint of the card and is not repeated below.
   */
  readonly body: OutdatedKey | null
  /** The key of a list of steps. */
  readonly steps: OutdatedKey | null
  /** Says what happens to the notes. */
  readonly safe: OutdatedKey
  /** Says how to update without waiting. */
  readonly manual: OutdatedKey | null
  readonly spinning: boolean
}

type Platform = Exclude<OutdatedPlatform, "web">

const steps: Record<Platform, OutdatedKey> = {
  mac: "clientVersion.outdated.stepsMac",
  windows: "clientVersion.outdated.stepsWindows",
  ios: "clientVersion.outdated.stepsIos",
  android: "clientVersion.outdated.stepsAndroid",
}

/**
 * Desktop gets its note at a gate as well. On mobile the note is left out there, so android with
 * atGate true gives null.
 */
const manualNote = (platform: Platform, atGate: boolean): OutdatedKey | null => {
  if (platform === "mac" || platform === "windows") return "clientVersion.outdated.manualDesktop"
  return atGate ? null : "clientVersion.outdated.manualMobile"
}

/**
 * Decides in order: web first, then the steps stage, then the stages shown with a spinner. It
 * reads no store or clock, so equal arguments give equal screens.
 */
export const outdatedClientScreen = (
  platform: OutdatedPlatform,
  stage: OutdatedStage,
  atGate: boolean,
): OutdatedClientScreen => {
  const safe = atGate ? "clientVersion.outdated.safeGate" : "clientVersion.outdated.safe"
  // The check also narrows platform to the four native ones, which steps and manualNote require.
  if (platform === "web" || stage === "web") {
    return {
      stage: "web",
      badge: "clientVersion.outdated.badgeWeb",
      title: "clientVersion.outdated.webTitle",
      body: null,
      steps: null,
      safe: "clientVersion.outdated.safeWeb",
      manual: null,
      spinning: false,
    }
  }
  if (stage === "steps") {
    return {
      stage,
      badge: "clientVersion.outdated.badge",
      title: "clientVersion.outdated.stepsTitle",
      body: "clientVersion.outdated.stepsLead",
      steps: steps[platform],
      safe,
      manual: manualNote(platform, atGate),
      spinning: false,
    }
  }
  // The remaining stages build their keys from their own name: downloading gives downloadingTitle
  // and downloadingBody. A new stage therefore needs both texts, which the OutdatedKey type
  // enforces.
  return {
    stage,
    badge: "clientVersion.outdated.badgeAuto",
    title: `clientVersion.outdated.${stage}Title`,
    body: `clientVersion.outdated.${stage}Body`,
    steps: null,
    safe,
    manual: stage === "downloading" ? manualNote(platform, atGate) : null,
    spinning: true,
  }
}

const titleId = "client-outdated-title"

/** Emphasises text between pairs of "**". */
const renderEmphasis = (text: string) =>
  text.split("**").map((part, index) =>
    index % 2 ? (
      <strong key={index} className="font-semibold">
        {part}
      </strong>
    ) : (
      <Fragment key={index}>{part}</Fragment>
    ),
  )

const ReloadButton = ({ onFailure }: { onFailure: (failed: boolean) => void }) => {
  const [isSaving, setSaving] = useState(false)
  const reload = async () => {
    setSaving(true)
    onFailure(false)
    await updateServiceWorkerNow()
    // The page reloads only if the save succeeds, and the button then stays disabled until the
    // page goes. If the save fails, the button is enabled again and the dialog shows the alert.
    const isSaved = await saveThen(saveForClose, reloadPage)
    if (isSaved) return
    setSaving(false)
    onFailure(true)
  }
  return (
    <Button look="primary" size="lg" disabled={isSaving} onClick={reload}>
      {translate(isSaving ? "clientVersion.saving" : "clientVersion.outdated.webReload")}
    </Button>
  )
}

const Badge = ({ screen }: { screen: OutdatedClientScreen }) => (
  <p className="flex items-center gap-2 font-medium text-info">
    <Info aria-hidden />
    {translate(screen.badge)}
  </p>
)

const Title = ({ screen }: { screen: OutdatedClientScreen }) => (
  <>
    {translate(screen.title)}
    {screen.spinning && (
      <LoaderCircle
        aria-hidden
        className="ml-2.5 inline animate-spin align-[-0.1em] text-muted-foreground"
      />
    )}
  </>
)

const Dialog = ({ at, atGate }: { at: number; atGate: boolean }) => {
  const shell = useStateStore(clientVersionStore, state => state.shell)
  const [saveFailed, setSaveFailed] = useState(false)
  const platform = outdatedPlatform()
  const isWeb = platform === "web"
  // Each tick draws the dialog again, so the elapsed time grows and the stage can move on without
  // a store change. The web screen doesn't depend on time.
  useTicking(1000, !isWeb)
  useEffect(() => {
    if (!isWeb) tellShellOutdated()
  }, [isWeb])
  const screen = outdatedClientScreen(
    platform,
    outdatedStage(platform, shell, Date.now() - at),
    atGate,
  )
  // The cast relies on these keys holding lists of texts. Each text is also its React key, so the
  // steps of one list must differ.
  const steps = screen.steps && (translateObject(screen.steps) as readonly string[])
  return (
    <BlockingOverlay
      everything
      aria-labelledby={titleId}
      data-client-outdated={platform}
      data-outdated-stage={screen.stage}
    >
      <GateCard
        title={<Title screen={screen} />}
        titleId={titleId}
        hint={translate(screen.body ?? screen.safe)}
        badge={<Badge screen={screen} />}
        actions={isWeb && <ReloadButton onFailure={setSaveFailed} />}
      >
        {steps && (
          <ol className="mt-3.5 list-decimal space-y-1 pl-5 marker:text-muted-foreground">
            {steps.map(step => (
              <li key={step}>{renderEmphasis(step)}</li>
            ))}
          </ol>
        )}
        {screen.body && <p className="mt-3.5 text-muted-foreground">{translate(screen.safe)}</p>}
        {screen.manual && (
          <p className="mt-1.5 text-muted-foreground">{translate(screen.manual)}</p>
        )}
        {saveFailed && (
          <InlineAlert kind="error" className="mt-5">
            {translate("clientVersion.saveFailed")}
          </InlineAlert>
        )}
      </GateCard>
    </BlockingOverlay>
  )
}

/**
 * Shown above everything else, including the sign-in card, since even the first request may be
 * refused.
 */
export const ClientOutdatedDialog = () => {
  useLanguage()
  const isOutdated = useStateStore(clientVersionStore, ({ outdated }) => outdated)
  const at = useStateStore(clientVersionStore, state => state.at)
  const atGate = useStateStore(clientVersionStore, state => state.atGate)
  // Without a time in the store, the elapsed time is counted from this render.
  return isOutdated ? <Dialog at={at ?? Date.now()} atGate={atGate} /> : null
}
