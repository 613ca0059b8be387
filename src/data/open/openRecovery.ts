/**
 * When the device's database doesn't open, it often does after a reload, so the page reloads once
 * by itself. If that doesn't help, the user sees what went wrong.
 */
import { isRecord } from "#shared/lib/isRecord.ts"
import { pause } from "#shared/lib/pause.ts"
import { inAnyShell } from "#shared/lib/platform.ts"
import { type ReportData, reporter } from "#shared/lib/reporter.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { safeSessionStorage, storedJson } from "../prefs/localValues.ts"
import { isPageHidden, type OpenDiagnostics, openCounts, openDiagnostics } from "./openPeers.ts"
import { openStageSnapshot } from "./openStages.ts"
import { isDatabaseInIndexedDb } from "./storagePlace.ts"

export const openTimeoutName = "OpenTimeout"

interface StorageCapabilities {
  /** Whether there is a private file system. */
  readonly opfs: boolean
  readonly sharedWorker: boolean
  readonly webLocks: boolean
}

type OpenFailureKind =
  "unsupported" | "storageFull" | "storageBlocked" | "busy" | "background" | "timeout" | "other"

export interface OpenFailure extends StorageCapabilities {
  /** The name of the thrown error. */
  readonly error: string
  readonly timedOut: boolean
  /** 1 for the first failure in a row. */
  readonly attempt: number
  /** Whether the page runs in a native shell. */
  readonly shell: boolean
  readonly kind: OpenFailureKind
}

const storageCapabilities = (): StorageCapabilities => {
  const { storage, locks } = (globalThis.navigator ?? {}) as Partial<Navigator>
  return {
    opfs: typeof storage?.getDirectory === "function",
    sharedWorker: typeof SharedWorker !== "undefined",
    webLocks: Boolean(locks),
  }
}

// Kinds of failures

interface OpenFailureFacts {
  readonly name: string
  readonly message: string
  readonly timedOut: boolean
  readonly capabilities: Pick<StorageCapabilities, "opfs" | "webLocks">
  /** Whether the notes lie there, and need no private file system. */
  readonly inIndexedDb: boolean
  readonly hidden: boolean
  readonly openStageMs: number
  readonly otherTabsOpen: number | "unknown"
}

/** When a stage seems to have taken longer than this, the device was asleep. */
const sleptMs = 40_000

/** The first rule that fits decides. */
const kindRules: readonly (readonly [OpenFailureKind, (facts: OpenFailureFacts) => boolean])[] = [
  [
    "unsupported",
    ({ capabilities, inIndexedDb, message }) =>
      !(capabilities.opfs || inIndexedDb) ||
      !capabilities.webLocks ||
      /createSyncAccessHandle|secure context/i.test(message),
  ],
  [
    "storageFull",
    // If the disk was full, Firefox knows only an "unknown failure" until it is started anew, also when there
    // is room again.
    ({ name, message }) =>
      name === "QuotaExceededError" ||
      /quota|disk is full|SQLITE_FULL|unknown failure/i.test(message),
  ],
  [
    "storageBlocked",
    ({ name }) => ["UnknownError", "SecurityError", "NotAllowedError"].includes(name),
  ],
  ["busy", ({ name }) => ["InvalidStateError", "NoModificationAllowedError"].includes(name)],
  [
    "background",
    ({ timedOut, hidden, openStageMs }) => timedOut && (hidden || openStageMs > sleptMs),
  ],
  ["busy", ({ timedOut, otherTabsOpen }) => timedOut && Number(otherTabsOpen) > 0],
  ["timeout", ({ timedOut }) => timedOut],
]

export const openFailureKind = (facts: OpenFailureFacts): OpenFailureKind =>
  kindRules.find(([, fits]) => fits(facts))?.[0] ?? "other"

const errorName = (error: unknown): string => {
  const name = (error as { name?: unknown } | null | undefined)?.name
  if (typeof name === "string" && name) return name
  return error instanceof Error ? "Error" : typeof error
}

const errorMessage = (error: unknown): string =>
  String((error as { message?: unknown } | null | undefined)?.message ?? error)

/** Diagnostics as they are stored across a reload. Older versions may have stored fewer members. */
type Diagnostics = Partial<OpenDiagnostics>

const describeOpenFailure = (
  error: unknown,
  attempt: number,
  shell = inAnyShell(),
  { hidden = false, openStageMs = 0, otherTabsOpen = "unknown" }: Diagnostics = {},
  capabilities = storageCapabilities(),
): OpenFailure => {
  const name = errorName(error)
  const timedOut = name === openTimeoutName
  const message = errorMessage(error)
  const facts = {
    name,
    message,
    timedOut,
    capabilities,
    inIndexedDb: isDatabaseInIndexedDb(),
    hidden,
    openStageMs,
    otherTabsOpen,
  }
  return { error: name, timedOut, attempt, shell, ...capabilities, kind: openFailureKind(facts) }
}

// What the page remembers across the reload

interface OpenRetryRecord {
  /** In epoch milliseconds. */
  readonly at: number
  readonly attempt: number
  readonly error: string
  readonly timedOut: boolean
  /** The diagnostics of the first failure. */
  readonly diag?: Diagnostics
}

const retryKey = "plenk-os:open-db-retry"
const freshMs = 120_000

const isFresh = ({ at }: OpenRetryRecord) => Date.now() >= at && Date.now() - at < freshMs

const retryRecord = storedJson(
  retryKey,
  (record): OpenRetryRecord | null => {
    if (!isRecord(record)) return null
    const { at, attempt, error, timedOut, diag } = record
    if (typeof at !== "number" || typeof attempt !== "number") return null
    return {
      at,
      attempt,
      error: textOf(error),
      timedOut: timedOut === true,
      ...(isRecord(diag) && { diag }),
    }
  },
  safeSessionStorage,
)

const readRetryRecord = retryRecord.read

/**
 * False also when the storage doesn't keep the record: without it the page would reload for ever.
 */
const writeRetryRecord = (record: OpenRetryRecord): boolean => {
  retryRecord.write(record)
  return readRetryRecord()?.at === record.at
}

/** Called before a reload that the user asks for. */
export const recordManualRetry = (failure: OpenFailure): void => {
  const known = readRetryRecord()
  const { error, timedOut } = known ?? failure
  writeRetryRecord({
    error,
    timedOut,
    at: Date.now(),
    attempt: failure.attempt,
    ...(known?.diag && { diag: known.diag }),
  })
}

const firstFailure = ({ error, timedOut, diag }: OpenRetryRecord): ReportData => ({
  firstError: error,
  firstTimedOut: timedOut,
  ...(diag && { first: diag }),
})

/** Reports that the database has opened after a reload. */
export const reportOpenRecovered = (): void => {
  const record = readRetryRecord()
  if (!record) return
  retryRecord.remove()
  if (!isFresh(record)) return
  const { openStagesMs, openSinceMs } = openStageSnapshot()
  reporter.reportWarning("open-db recovered after reload", {
    stage: "open-db",
    attempt: record.attempt + 1,
    ...firstFailure(record),
    shell: inAnyShell(),
    ...storageCapabilities(),
    openStagesMs,
    openSinceMs,
    hidden: isPageHidden(),
    ...openCounts(),
  })
}

// Recovering

const reloadDelayMs = 1500

const larger = (a: unknown, b: unknown): number | "unknown" => {
  const numbers = [a, b].filter(value => typeof value === "number")
  return numbers.length ? Math.max(...numbers) : "unknown"
}

/**
 * Combines the diagnostics of both failures: the page may have been hidden, or another tab open,
 * only the first time.
 */
const joinDiagnostics = (now: OpenDiagnostics, first: Diagnostics = {}): OpenDiagnostics => ({
  ...now,
  hidden: now.hidden || first.hidden === true,
  openStageMs: Number(larger(now.openStageMs, first.openStageMs)),
  otherTabsOpen: larger(now.otherTabsOpen, first.otherTabsOpen),
})

/**
 * Reloads the page, in which case it never resolves, or returns the failure to show to the user.
 */
export const recoverFromOpenFailure = async (
  error: unknown,
): Promise<{ readonly ok: false; readonly failure: OpenFailure }> => {
  const known = readRetryRecord()
  const record = known && isFresh(known) ? known : null
  const diagnostics = openDiagnostics()
  const name = errorName(error)
  const first = { at: Date.now(), attempt: 1, error: name, timedOut: name === openTimeoutName }
  if (!record && writeRetryRecord(first)) {
    await Promise.all([diagnostics.then(diag => recordReload(first, diag)), pause(reloadDelayMs)])
    globalThis.location.reload()
    return new Promise(() => {})
  }
  const diag = await diagnostics
  const attempt = (record?.attempt ?? 0) + 1
  const failure = describeOpenFailure(
    error,
    attempt,
    undefined,
    joinDiagnostics(diag, record?.diag),
  )
  if (record) writeRetryRecord({ ...record, attempt })
  reporter.reportError(
    error,
    { stage: "open-db", final: true, ...failure, ...diag, ...(record && firstFailure(record)) },
    undefined,
    ["open-db-final", failure.kind],
  )
  return { ok: false, failure }
}

const recordReload = (record: OpenRetryRecord, diag: OpenDiagnostics): void => {
  writeRetryRecord({ ...record, diag })
  const { error, timedOut } = record
  const { openStage } = diag
  reporter.breadcrumb("open-db", "open failed, reloading once", { error, timedOut, openStage })
}
