import { AppError } from "#model/errors/appError.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { isSessionExpired, markSessionExpired } from "../account/session.ts"
import { apiFetch, putWithProgress, ServerBusyError } from "../api/apiClient.ts"
import { tellProxyLimit } from "../api/proxyLimit.ts"
import { onStoredElsewhere } from "../prefs/localValues.ts"
import { isBrowserOnline, onBrowserNetwork } from "../sync/browserOnline.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"
import {
  assetUploadStore,
  type PendingAsset,
  pendingAssets,
  pendingAssetsKey,
  refusedAssets,
  setAssetUpload,
} from "./uploadState.ts"

/** The server will not take this file, however often it is sent. */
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

/** Reads the bytes of an asset; nothing is uploaded before start-up has set it. */
let readFile: AssetReader | null = null
let running = false
let retryTimer: ReturnType<typeof setTimeout> | undefined

const waiting = { state: "waiting", progress: 0 } as const

const isQueued = (id: string) => pendingAssets.read().some(asset => asset.id === id)

const forgetRefusal = (ids: ReadonlySet<string>) => {
  const refused = refusedAssets.read()
  const left = refused.filter(({ id }) => !ids.has(id))
  if (left.length < refused.length) refusedAssets.write(left)
}

const enqueue = (assets: readonly PendingAsset[]) => {
  forgetRefusal(new Set(assets.map(({ id }) => id)))
  const queued = pendingAssets.read()
  const known = new Set(queued.map(({ id }) => id))
  const added = assets.filter(({ id }) => !known.has(id))
  if (added.length) pendingAssets.write([...queued, ...added])
}

/** Nobody needs to know the types: whoever shows a file looks into it. */
export const queueAssetUploads = (ids: readonly string[], mime = unknownMime): void => {
  enqueue(ids.map(id => ({ id, mime })))
  for (const id of ids) {
    if (assetUploadStore.getState().uploads.get(id)?.state !== "uploading") {
      setAssetUpload(id, waiting)
    }
  }
  void runAssetUploads()
}

export const queueAssetUpload = (id: string, mime: string): void =>
  queueAssetUploads([id], mime || undefined)

/** Uploads what is queued, now and whenever the network returns. */
export const startAssetUploads = (reader: AssetReader): void => {
  if (readFile) return
  readFile = reader
  // The limit that they met may have been raised.
  enqueue(refusedAssets.read())
  const { uploads } = assetUploadStore.getState()
  for (const { id } of pendingAssets.read()) if (!uploads.has(id)) setAssetUpload(id, waiting)
  onBrowserNetwork("online", () => void runAssetUploads())
  // The tab that queued a file may be closed before it is sent.
  onStoredElsewhere(pendingAssetsKey, () => {
    if (!running && pendingAssets.read().length) retryTimer ??= setTimeout(retryLater, retryMs)
  })
  void runAssetUploads()
}

/** For the user, who may have made room on the server: also takes up what was refused. */
export const retryFailedUploads = (): void => {
  enqueue(refusedAssets.read())
  retryQueued()
}

const retryQueued = () => {
  const refused = new Set(refusedAssets.read().map(({ id }) => id))
  for (const [id, { state }] of assetUploadStore.getState().uploads) {
    if (state === "failed" && !refused.has(id)) setAssetUpload(id, waiting)
  }
  void runAssetUploads()
}

/** For an account whose changes the user gives up. */
export const clearAssetUploads = (): void => {
  pendingAssets.write([])
  refusedAssets.write([])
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
  // What was queued after the last look at the queue, before the other tabs had their turn.
  if (retryTimer === undefined && pendingAssets.read().length) void runAssetUploads()
}

/** The tabs share the queue, and each would send the same file. A closed tab leaves it to the next. */
const inOneTab = (work: () => Promise<void>): Promise<void> =>
  navigator.locks ? navigator.locks.request("plenk-os:asset-uploads", work) : work()

const uploadQueued = async (): Promise<void> => {
  for (let asset = pendingAssets.read()[0]; asset; asset = pendingAssets.read()[0]) {
    if (!(await uploadNext(asset))) {
      retryTimer = setTimeout(retryLater, retryMs)
      return
    }
  }
  // Another tab may have uploaded what this one saw waiting.
  for (const [id, { state }] of assetUploadStore.getState().uploads) {
    if (state === "waiting") setAssetUpload(id, null)
  }
}

const retryLater = () => {
  retryTimer = undefined
  retryQueued()
}

/** False when the queue has to wait. */
const uploadNext = async (asset: PendingAsset): Promise<boolean> => {
  const { id } = asset
  const show = (progress: number) => setAssetUpload(id, { state: "uploading", progress })
  try {
    show(0)
    await uploadAsset(asset, show)
    setAssetUpload(id, null)
  } catch (error) {
    // Given up by the user while it was on its way.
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
    refusedAssets.write([...refusedAssets.read(), asset])
  }
  pendingAssets.write(pendingAssets.read().filter(each => each.id !== id))
  return true
}

const giveUp = (why: string, reason: string, mime: string) =>
  reporter.reportWarning(`上传放弃：${why}`, { reason, mime })

/** Nothing has failed yet while there is no way to the server. */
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
  // The server itself would have refused it before it was sent.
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
