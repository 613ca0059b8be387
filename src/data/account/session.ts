import { createStateStore } from "#model/store/stateStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { currentAccount, requestAccount } from "./account.ts"

/** Which request met the 401. */
type ExpirySource = "upload" | "credentials" | "assets"

interface SessionExpiryState {
  readonly expired: boolean
  readonly source: ExpirySource | null
}

export const sessionExpiryStore = createStateStore<SessionExpiryState>({
  expired: false,
  source: null,
})

export const isSessionExpired = (): boolean => sessionExpiryStore.getState().expired

let sessionExpiredHook = () => {}

/** Runs each time the session turns expired. */
export const setSessionExpiredHook = (hook: () => void): void => {
  sessionExpiredHook = hook
}

/** Uploads and tokens wait from now on; true the first time. */
export const markSessionExpired = (source: ExpirySource): boolean => {
  if (isSessionExpired()) return false
  sessionExpiryStore.setState({ expired: true, source })
  reporter.breadcrumb("session", `expired (401 from ${source})`)
  sessionExpiredHook()
  return true
}

type UploadStatusClass = "expired" | "badRequest" | "retry"

const classifyUploadStatus = (status: number): UploadStatusClass =>
  status === 401 ? "expired" : status === 400 ? "badRequest" : "retry"

const reportedUploads = new Set<string>()

export const handleUploadStatus = (
  status: number,
  operationId: string,
  opCount: number,
): UploadStatusClass => {
  const kind = classifyUploadStatus(status)
  if (kind === "expired") markSessionExpired("upload")
  // The same upload is tried for ever, but one report of it is enough.
  if (kind === "badRequest" && !reportedUploads.has(operationId)) {
    reportedUploads.add(operationId)
    reporter.reportError(new Error("上传被后端拒绝（400）：请求格式不对，前端的 bug"), {
      ops: opCount,
    })
  }
  return kind
}

const resumePauseMs = 30_000
let lastResume = Number.NEGATIVE_INFINITY

/** Goes on when the same account has signed in again, for instance in another tab. */
export const resumeSession = async (now = Date.now()): Promise<boolean> => {
  if (!isSessionExpired() || now - lastResume < resumePauseMs) return false
  lastResume = now
  try {
    const response = await requestAccount()
    const body: unknown = response.status === 200 ? await response.json() : null
    const userId = isRecord(body) && isRecord(body.user) ? body.user.id : undefined
    if (!userId || userId !== currentAccount()?.user.id) return false
  } catch {
    return false
  }
  sessionExpiryStore.setState({ expired: false, source: null })
  reporter.breadcrumb("session", "resumed (same account signed in again)")
  return true
}
