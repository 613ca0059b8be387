/*
 * Chooses the texts for a client that is too old, as keys that the caller still has to translate.
 * `outdatedClientScreen` goes through three cases in order: the web, steps that the user takes,
 * and stages that run by themselves.
 */
import type { OutdatedPlatform, OutdatedStage } from "#data/api/clientVersion.ts"
import type { MessageKey } from "#model/i18n/messages.ts"

type OutdatedKey = Extract<MessageKey, `clientVersion.outdated.${string}`>

/** What the dialog says, as keys of texts. */
export interface OutdatedClientScreen {
  /**
   * May differ from the stage that was passed in, as the platform `web` turns any stage into
   * `web`.
   */
  readonly stage: OutdatedStage
  readonly badge: OutdatedKey
  readonly title: OutdatedKey
  readonly body: OutdatedKey | null
  /** Holds a list of texts. */
  readonly steps: OutdatedKey | null
  /** What becomes of the notes. */
  readonly safe: OutdatedKey
  /** For those who can't wait. */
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
 * Only phones make a difference between the gate and the running application.
 */
const manualNote = (platform: Platform, atGate: boolean): OutdatedKey | null => {
  if (platform === "mac" || platform === "windows") return "clientVersion.outdated.manualDesktop"
  return atGate ? null : "clientVersion.outdated.manualMobile"
}

export const outdatedClientScreen = (
  platform: OutdatedPlatform,
  stage: OutdatedStage,
  atGate: boolean,
): OutdatedClientScreen => {
  const safe = atGate ? "clientVersion.outdated.safeGate" : "clientVersion.outdated.safe"
  // Either value is enough. Past this check TypeScript knows that the platform isn't `web`, which
  // `steps` and `manualNote` rely on.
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
  // The stage becomes part of the keys: `downloading` gives
  // `clientVersion.outdated.downloadingTitle`. A further stage therefore needs a text for its
  // title and one for its body.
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
