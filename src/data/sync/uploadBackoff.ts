/** Delays the next try of a failing upload, each time longer, and tells when the upload is stuck. */
import { createStateStore } from "#model/store/stateStore.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { isBrowserOnline, onBrowserNetwork } from "./browserOnline.ts"

interface UploadBackoff {
  /** The `operationId` of the failing upload; null while none fails. */
  readonly key: string | null
  readonly failures: number
  /** When it first failed, in epoch milliseconds. */
  readonly firstAt: number
  readonly notBefore: number
  readonly reported: boolean
  /** How many row operations the upload has. */
  readonly ops: number
  /** The last status code; null when the server didn't answer. */
  readonly status: number | null
}

const baseDelay = 5000
const maxDelay = 300_000
/** Allows for the timer of the sync client, which may run a little early. */
const slack = 1000
const stuckFailures = 5
const stuckAfter = 180_000

/** Expired sessions and outdated clients have states of their own. */
const handledStatuses = new Set([401, 426])

const noFailure: UploadBackoff = {
  key: null,
  failures: 0,
  firstAt: 0,
  notBefore: 0,
  reported: false,
  ops: 0,
  status: null,
}

export const uploadDelay = (failures: number): number =>
  failures <= 0 ? 0 : Math.min(maxDelay, baseDelay * 2 ** (failures - 1))

const isUploadStuck = ({ failures, firstAt }: UploadBackoff, now: number): boolean =>
  failures >= stuckFailures || (failures >= 2 && now - firstAt > stuckAfter)

export const uploadStuckStore = createStateStore({ stuck: false })

let backoff = noFailure
let listening = false

const setBackoff = (next: UploadBackoff, now: number) => {
  backoff = next
  const stuck = isUploadStuck(backoff, now)
  if (stuck && !backoff.reported) {
    const { ops, failures, status, firstAt } = backoff
    // A 400 means an error of this client, and is reported elsewhere.
    if (status !== 400) {
      reporter.reportError(new Error("同一条上传一直失败，还在重试（同步卡住）"), {
        ops,
        failures,
        status: status ?? "network",
        seconds: Math.round((now - firstAt) / 1000),
      })
    }
    backoff = { ...backoff, reported: true }
  }
  uploadStuckStore.setState({ stuck })
}

export const uploadHeld = (now = Date.now()): boolean => {
  if (backoff.key === null) return false
  setBackoff(backoff, now)
  return backoff.notBefore - slack > now
}

const listenOnce = () => {
  if (listening) return
  listening = true
  onBrowserNetwork("online", () => {
    const now = Date.now()
    if (backoff.key !== null) setBackoff({ ...backoff, notBefore: 0, firstAt: now }, now)
  })
}

export const recordUploadFailure = (
  operationId: string,
  ops: number,
  status: number | null,
  /**
   * Whether a failure without an answer counts. It doesn't while the sync client is disconnected.
   */
  networkCounts: boolean,
  now = Date.now(),
): void => {
  const counts = status === null ? networkCounts && isBrowserOnline() : !handledStatuses.has(status)
  if (!counts) return
  listenOnce()
  const before =
    backoff.key === operationId ? backoff : { ...noFailure, key: operationId, firstAt: now }
  const failures = before.failures + 1
  setBackoff({ ...before, failures, notBefore: now + uploadDelay(failures), ops, status }, now)
}

export const recordUploadSuccess = (): void => {
  if (backoff.key === null) return
  const { failures } = backoff
  if (uploadStuckStore.getState().stuck) {
    reporter.breadcrumb("sync", `upload recovered after ${failures} failures`)
  }
  setBackoff(noFailure, Date.now())
}

/** Lets the next try begin at once, without resetting the number of failures. */
export const retryUploadNow = (): void => {
  if (backoff.key !== null) setBackoff({ ...backoff, notBefore: 0 }, Date.now())
}
