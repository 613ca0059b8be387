import { createStateStore } from "#model/store/stateStore.ts"
import { buildInfo } from "#shared/lib/buildInfo.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { textOf } from "#shared/lib/textOf.ts"

/** The number of this client's build. The server may refuse it as outdated. */
export const clientBuild = buildInfo.build

/** Reads a whole number above 0, also from a string of digits. */
export const parseBuildNumber = (value: unknown): number | null => {
  const build =
    typeof value === "string" && /^\s*\d+\s*$/.test(value)
      ? Number(value)
      : typeof value === "number"
        ? value
        : 0
  return Number.isSafeInteger(build) && build > 0 ? build : null
}

/** What the server says about the newest client. */
interface VersionRecord {
  readonly build: number
  readonly commit: string
  readonly version: string
}

export const parseVersionRecord = (value: unknown): VersionRecord | null => {
  if (!isRecord(value)) return null
  const build = parseBuildNumber(value.build)
  if (build === null) return null
  return { build, commit: textOf(value.commit), version: textOf(value.version) }
}

/**
 * Whether to offer the build to the user: it must be newer than the running one and than the last
 * one that the user turned down.
 */
export const isNewerBuild = (
  record: VersionRecord | null,
  running: number,
  dismissed: number | null,
): boolean => record !== null && record.build > Math.max(running, dismissed ?? 0)

/** How far a native shell is with updating itself. */
type ShellUpdateState = "checking" | "waiting" | "stopped"

const shellStates: readonly unknown[] = ["checking", "waiting", "stopped"]

interface ClientVersionState {
  /** Whether the server refuses this client; stays true until the page reloads. */
  readonly outdated: boolean
  /** The lowest build that the server accepts. */
  readonly minBuild: number | null
  readonly at: number | null
  /** The client was found to be outdated while a start-up screen was shown. */
  readonly atGate: boolean
  readonly shell: ShellUpdateState | null
}

export const clientVersionStore = createStateStore<ClientVersionState>({
  outdated: false,
  minBuild: null,
  at: null,
  atGate: false,
  shell: null,
})

export const isClientOutdated = (): boolean => clientVersionStore.getState().outdated

/** True the first time only. */
export const markClientOutdated = (now = Date.now()): boolean => {
  if (isClientOutdated()) return false
  clientVersionStore.setState({ outdated: true, at: now })
  reporter.breadcrumb("client-version", "outdated (426)")
  return true
}

/** Later answers don't change the number. */
export const setMinBuild = (minBuild: number | null): void => {
  if (minBuild !== null && clientVersionStore.getState().minBuild === null) {
    clientVersionStore.setState({ minBuild })
  }
}

export const markOutdatedAtGate = (): void => clientVersionStore.setState({ atGate: true })

/** Ignores reports that arrive late and would lead back to an earlier state. */
export const setShellUpgradeState = (state: unknown): void => {
  if (!shellStates.includes(state)) return
  const known = clientVersionStore.getState().shell
  if (shellStates.indexOf(state) > shellStates.indexOf(known)) {
    clientVersionStore.setState({ shell: state as ShellUpdateState })
  }
}

export type OutdatedPlatform = "web" | "mac" | "windows" | "ios" | "android"

export type OutdatedStage = "web" | "upgrading" | "downloading" | "steps"

const stageOfShell: Record<ShellUpdateState, OutdatedStage> = {
  checking: "upgrading",
  waiting: "downloading",
  stopped: "steps",
}

/**
 * What the screen for outdated clients says. For shells that report nothing it depends on the time
 * that has passed.
 */
export const outdatedStage = (
  platform: OutdatedPlatform,
  shell: ShellUpdateState | null,
  elapsedMs: number,
): OutdatedStage => {
  if (platform === "web") return "web"
  if (shell) return stageOfShell[shell]
  return elapsedMs < 40_000 ? "upgrading" : elapsedMs < 720_000 ? "downloading" : "steps"
}
