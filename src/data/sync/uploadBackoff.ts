import { createStateStore } from "#model/store/stateStore.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { isBrowserOnline, onBrowserNetwork } from "./browserOnline.ts"

/** Holds a failing upload back, longer each time, and tells when it is stuck. */
interface UploadBackoff {
  /** The `operationId` of the failing upload; null while none fails. */
  readonly key: string | null
  readonly failures: number
  /** Epoch milliseconds of its first failure. */
  readonly firstAt: number
  readonly notBefore: number
  readonly reported: boolean
  /** The number of row operations that it carries. */
  readonly ops: number
  /** The last answer; null when there was none. */
  readonly status: number | null
}

const baseDelay = 5000
const maxDelay = 300_000
/** The sync client asks on a timer of its own, which may run a little ahead. */
const slack = 1000
const stuckFailures = 5
const stuckAfter = 180_000

/** Answers with a state of their own: session expired, client outdated. */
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
    // A 400 is reported on its own, as the client's own fault.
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
  /** Whether a failure without an answer counts: not while the sync client is disconnected. */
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

/** The next attempt may run at once; the count stays. */
export const retryUploadNow = (): void => {
  if (backoff.key !== null) setBackoff({ ...backoff, notBefore: 0 }, Date.now())
}
