import { createStateStore } from "#model/store/stateStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { currentAccount, requestAccount } from "./account.ts"

/** The kind of request that the server answered with 401. */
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

/** The hook runs each time the session expires. */
export const setSessionExpiredHook = (hook: () => void): void => {
  sessionExpiredHook = hook
}

/** From now on uploads and requests for tokens wait. True if the session hadn't expired before. */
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
  // The same upload is sent again and again, but reported only once.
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

/**
 * Ends the expired state when the same account has signed in again, for instance in another tab.
 */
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
