/** Sends the files of `uploadList.ts` to the server. */
import { AppError } from "#model/errors/appError.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { isSessionExpired, markSessionExpired } from "../account/session.ts"
import { apiFetch, putWithProgress, ServerBusyError } from "../api/apiClient.ts"
import { tellProxyLimit } from "../api/proxyLimit.ts"
import { isBrowserOnline, onBrowserNetwork } from "../sync/browserOnline.ts"
import { syncDatabase, watchTable } from "../sync/syncDatabase.ts"
import {
  listAssets,
  type PendingAsset,
  pendingAssets,
  readUploadList,
  refuseAsset,
  refusedAssets,
  unlistAssets,
} from "./uploadList.ts"
import { assetUploadStore, setAssetUpload } from "./uploadState.ts"

/** The server refuses this file for good, however often it is sent. */
class AssetApiError extends Error {
  override name = "AssetApiError"
  readonly code: string

  constructor(message: string, code: string) {
    super(message)
    this.code = code
  }
}

class ProxyLimitError extends AssetApiError {}

type AssetReader = (id: string) => Promise<File>

const unknownMime = "application/octet-stream"
const retryMs = 30_000

/** Reads the bytes of an asset. Nothing is uploaded until start-up has set it. */
let readFile: AssetReader | null = null
let running = false
let retryTimer: ReturnType<typeof setTimeout> | undefined

const waiting = { state: "waiting", progress: 0 } as const

const isQueued = (id: string) => pendingAssets().some(asset => asset.id === id)

/**
 * The type of the files may be unknown, since views find it in the bytes. Resolves once the database knows of
 * them.
 */
export const queueAssetUploads = (ids: readonly string[], mime = unknownMime): Promise<void> => {
  const listing = listAssets(ids.map(id => ({ id, mime })))
  for (const id of ids) {
    if (assetUploadStore.getState().uploads.get(id)?.state !== "uploading") {
      setAssetUpload(id, waiting)
    }
  }
  void runAssetUploads()
  return listing
}

export const queueAssetUpload = (id: string, mime: string): Promise<void> =>
  queueAssetUploads([id], mime || undefined)

/** Begins to upload the queued files, and goes on whenever the network returns. */
export const startAssetUploads = (reader: AssetReader): void => {
  if (readFile) return
  readFile = reader
  onBrowserNetwork("online", () => void runAssetUploads())
  // Takes over the files that another tab has queued, since that tab may be closed too early.
  watchTable("local_files", async () => {
    await readUploadList()
    if (!running && pendingAssets().length) retryTimer ??= setTimeout(retryLater, retryMs)
  })
  void runListed()
}

const runListed = async () => {
  await readUploadList()
  // Refused files are tried again, as the limit that they exceeded may have been raised.
  void listAssets(refusedAssets())
  const { uploads } = assetUploadStore.getState()
  for (const { id } of pendingAssets()) if (!uploads.has(id)) setAssetUpload(id, waiting)
  void runAssetUploads()
}

/**
 * Runs when the user asks for another try, for instance after making room on the server. Also
 * repeats the refused uploads.
 */
export const retryFailedUploads = (): void => {
  void listAssets(refusedAssets())
  retryQueued()
}

const retryQueued = () => {
  const refused = new Set(refusedAssets().map(({ id }) => id))
  for (const [id, { state }] of assetUploadStore.getState().uploads) {
    if (state === "failed" && !refused.has(id)) setAssetUpload(id, waiting)
  }
  void runAssetUploads()
}

/** Forgets all uploads of an account whose changes the user gives up. */
export const clearAssetUploads = async (): Promise<void> => {
  await readUploadList()
  await unlistAssets([...pendingAssets(), ...refusedAssets()].map(({ id }) => id))
  assetUploadStore.setState({ uploads: new Map() })
}

const runAssetUploads = async (): Promise<void> => {
  if (running || !readFile) return
  if (isSessionExpired()) {
    retryTimer ??= setTimeout(retryLater, retryMs)
    return
  }
  running = true
  clearTimeout(retryTimer)
  retryTimer = undefined
  try {
    await inOneTab(uploadQueued)
  } finally {
    running = false
  }
  // Files that were queued after the last look at the queue.
  if (retryTimer === undefined && pendingAssets().length) void runAssetUploads()
}

/**
 * All tabs share the queue, so only one of them sends at a time. When it is closed, the next tab
 * goes on.
 */
const inOneTab = (work: () => Promise<void>): Promise<void> =>
  navigator.locks ? navigator.locks.request("plenk-os:asset-uploads", work) : work()

const uploadQueued = async (): Promise<void> => {
  // The tab that has just ended may have sent some of them.
  await readUploadList()
  for (let asset = pendingAssets()[0]; asset; asset = pendingAssets()[0]) {
    if (!(await uploadNext(asset))) {
      retryTimer = setTimeout(retryLater, retryMs)
      return
    }
  }
  // Another tab may have uploaded files that this one still shows as waiting.
  for (const [id, { state }] of assetUploadStore.getState().uploads) {
    if (state === "waiting") setAssetUpload(id, null)
  }
}

const retryLater = () => {
  retryTimer = undefined
  retryQueued()
}

/** Uploads one file. False when the queue has to wait. */
const uploadNext = async (asset: PendingAsset): Promise<boolean> => {
  const { id } = asset
  const show = (progress: number) => setAssetUpload(id, { state: "uploading", progress })
  try {
    show(0)
    await uploadAsset(asset, show)
    setAssetUpload(id, null)
  } catch (error) {
    // The user has given the file up while it was being sent.
    if (!isQueued(id)) {
      setAssetUpload(id, null)
      return true
    }
    const isRefused = error instanceof AssetApiError
    const hasTime = error instanceof ServerBusyError || (!isRefused && isCutOff())
    const isTooLarge = error instanceof ProxyLimitError
    setAssetUpload(id, hasTime ? waiting : { state: "failed", progress: 0, isTooLarge })
    if (!isRefused) return false
    if (isTooLarge) tellProxyLimit()
    await refuseAsset(asset)
    return true
  }
  await unlistAssets([id])
  return true
}

const giveUp = (why: string, reason: string, mime: string) =>
  reporter.reportWarning(`上传放弃：${why}`, { reason, mime })

/** Without a connection to the server a waiting upload isn't a failed one. */
const isCutOff = (): boolean => !isBrowserOnline() || !syncDatabase.currentStatus.connected

const isMissing = (error: unknown) =>
  error instanceof AppError || (error instanceof Error && error.name === "NotFoundError")

const uploadAsset = async (
  { id, mime }: PendingAsset,
  onProgress: (part: number) => void = () => {},
): Promise<void> => {
  if (!readFile) throw new Error("uploads have not been started")
  let file: File
  try {
    file = await readFile(id)
  } catch (error) {
    if (!isMissing(error)) throw error
    return giveUp("本机找不到这个文件", "missing", mime)
  }
  if (file.size === 0) return giveUp("空文件", "empty", mime)

  const target = await postAsset("presign", { sha256: id, size: file.size, mime })
  if (target.exists) return
  const networkError = () => new Error("upload failed: no connection")
  const sent = await putWithProgress(String(target.url), file, {
    headers: target.headers as Record<string, string>,
    onProgress: ({ loaded, total, lengthComputable }) => {
      if (lengthComputable && total > 0) onProgress(loaded / total)
    },
    networkError,
  })
  // The server refuses files that are too large before they are sent, so this 413 comes from a
  // proxy.
  if (sent.status === 413) throw new ProxyLimitError("upload 413", "proxy_limit")
  if (!sent.ok) throw new Error(`upload ${sent.status}`)
  await postAsset("complete", { sha256: id })
}

const refusals = [400, 413, 415]

const postAsset = async (
  step: "presign" | "complete",
  request: object,
): Promise<Readonly<Record<string, unknown>>> => {
  const response = await apiFetch(
    `/api/assets/${step}`,
    {
      method: "POST",
      credentials: "same-origin",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(request),
    },
    { onUnauthorized: () => markSessionExpired("assets") },
  )
  const { ok, status } = response
  if (status === 429) throw new ServerBusyError()
  const body: unknown = await response.json().catch(() => null)
  const answer = isRecord(body) ? body : {}
  if (refusals.includes(status)) throw new AssetApiError(`${step} ${status}`, String(answer.error))
  if (!ok) throw new Error(`${step} ${status}`)
  return answer
}
