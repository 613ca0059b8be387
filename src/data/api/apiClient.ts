import { AppError } from "#model/errors/appError.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { clientBuild, markClientOutdated, parseBuildNumber, setMinBuild } from "./clientVersion.ts"

/** The server is busy, and was still busy after the retries. */
export class ServerBusyError extends AppError {
  override name = "ServerBusyError"

  constructor() {
    super("errors.serverBusy")
  }
}

export const isServerBusy = (error: unknown): boolean =>
  error instanceof AppError && error.issue.code === "errors.serverBusy"

/** Shows the toast for a busy server, one however many requests failed; false for other errors. */
export const showServerBusy = (error: unknown): boolean => {
  if (!isServerBusy(error)) return false
  showToast(translate("errors.serverBusy"), { id: "server-busy" })
  return true
}

type StatusClass = "ok" | "busy" | "unauthorized" | "outdated" | "failed"

const classifyStatus = (status: number, busy503 = false): StatusClass => {
  if (status >= 200 && status < 300) return "ok"
  if (status === 429 || (status === 503 && busy503)) return "busy"
  return status === 401 ? "unauthorized" : status === 426 ? "outdated" : "failed"
}

/** The wait that a busy server asks for in `Retry-After`, as seconds or as a date. */
export const retryAfterDelay = (header: string | null, now = Date.now()): number => {
  const text = header?.trim() ?? ""
  const asked = /^\d+$/.test(text) ? Number(text) * 1000 : text ? Date.parse(text) - now : NaN
  return Number.isNaN(asked) ? 5000 : Math.min(Math.max(asked, 1000), 10_000)
}

const abortReason = (signal: AbortSignal): unknown =>
  signal.reason ?? new DOMException("The operation was aborted.", "AbortError")

const waitOrAbort = (ms: number, signal?: AbortSignal | null): Promise<void> =>
  new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(abortReason(signal))
    const onAbort = () => {
      clearTimeout(timer)
      reject(abortReason(signal!))
    }
    const timer = setTimeout(() => {
      signal?.removeEventListener("abort", onAbort)
      resolve()
    }, ms)
    signal?.addEventListener("abort", onAbort, { once: true })
  })

interface PlainRequestInit extends RequestInit {
  readonly timeoutMs?: number
}

const withTimeout = (init: RequestInit, timeoutMs?: number): RequestInit =>
  timeoutMs === undefined || init.signal
    ? init
    : { ...init, signal: AbortSignal.timeout(timeoutMs) }

/**
 * A request to another server than the application's, without the header that names this client's
 * build.
 */
export const plainFetch = (
  address: string,
  { timeoutMs, ...init }: PlainRequestInit = {},
): Promise<Response> => fetch(address, withTimeout(init, timeoutMs))

interface ApiFetchOptions {
  /** Only for requests without an abort signal of their own. */
  readonly timeoutMs?: number
  /** How often a request that the server is too busy for (429) is repeated; 2 if unset. */
  readonly busyRetries?: number
  /** False when an answer 426 doesn't mean that this client is outdated. */
  readonly outdated?: boolean
  readonly onUnauthorized?: () => void
}

/** Frees the connection; the answer may have ended by itself. */
const discardBody = (response: Response) => {
  response.body?.cancel().catch(() => {})
}

const handleOutdated = async (response: Response) => {
  if (!markClientOutdated()) return
  try {
    const body: unknown = await response.clone().json()
    setMinBuild(parseBuildNumber((body as { minBuild?: unknown } | null)?.minBuild))
  } catch {}
}

let account: string | null = null

/**
 * Names the page's account in every request. Another tab may have signed in as another user since,
 * who must neither get these notes nor be shown here.
 */
export const setRequestAccount = (userId: string | null): void => {
  account = userId
}

/**
 * What only the server can say: that something was done, that the session has ended, that this client
 * is outdated. It never says so with a web page, so a page comes from a proxy, or from a network that
 * asks to be signed in to.
 */
const isForeignAnswer = ({ status, headers }: Response): boolean =>
  ["ok", "unauthorized", "outdated"].includes(classifyStatus(status)) &&
  /^text\/html/i.test(headers.get("content-type") ?? "")

/** A request to the application's server; the caller decides what its answer means. */
export const apiFetch = async (
  address: string,
  request: RequestInit = {},
  { timeoutMs, busyRetries = 2, outdated = true, onUnauthorized }: ApiFetchOptions = {},
): Promise<Response> => {
  const init = withTimeout(request, timeoutMs)
  const headers = new Headers(init.headers)
  headers.set("X-Client-Build", String(clientBuild))
  if (account) headers.set("X-Account", account)
  // A stream can't be sent twice.
  let retries = init.body instanceof ReadableStream ? 0 : busyRetries
  while (true) {
    const response = await fetch(address, { ...init, headers })
    if (isForeignAnswer(response)) {
      discardBody(response)
      throw new Error(`${address}: somebody else's page`)
    }
    const status = classifyStatus(response.status)
    if (status === "outdated" && outdated) await handleOutdated(response)
    if (status !== "busy" || retries === 0) {
      if (status === "unauthorized") onUnauthorized?.()
      return response
    }
    retries--
    discardBody(response)
    await waitOrAbort(retryAfterDelay(response.headers.get("Retry-After")), init.signal)
  }
}

interface ApiRequestOptions extends ApiFetchOptions {
  /** The error to throw when the server cannot be reached. */
  readonly offline: () => Error
  /** "pass": the caller itself handles the answer of a busy server. */
  readonly busy?: "pass"
  readonly busy503?: boolean
  /** The error to throw for a body that isn't JSON; without it the body counts as empty. */
  readonly notJson?: () => Error
}

export interface ApiAnswer {
  readonly ok: boolean
  readonly status: number
  readonly body: Readonly<Record<string, unknown>>
}

/** Doesn't throw for answers outside of 2xx: the caller decides what they mean. */
export const apiRequest = async (
  address: string,
  init: RequestInit,
  { offline, busy, busy503, notJson, ...options }: ApiRequestOptions,
): Promise<ApiAnswer> => {
  const unlessAborted = (error: unknown, otherwise: () => Error) =>
    init.signal?.aborted ? error : otherwise()
  let response: Response
  try {
    response = await apiFetch(address, init, options)
  } catch (error) {
    throw unlessAborted(error, offline)
  }
  const { ok, status } = response
  if (busy !== "pass" && classifyStatus(status, busy503) === "busy") {
    discardBody(response)
    throw new ServerBusyError()
  }
  let body: unknown
  try {
    body = await response.json()
  } catch (error) {
    // Only a complete body can fail to be JSON; one that broke off is a lost connection.
    if (!(error instanceof SyntaxError)) throw unlessAborted(error, offline)
    if (notJson) throw notJson()
  }
  return { ok, status, body: isRecord(body) ? body : {} }
}

/** What to tell the user of a refused request: the text for the server's reason, if it has one. */
export const refusalOf = (
  { body: { error } }: ApiAnswer,
  texts: Readonly<Record<string, MessageKey>>,
  otherwise: MessageKey,
): AppError => {
  const isKnown = typeof error === "string" && Object.hasOwn(texts, error)
  return new AppError(isKnown ? texts[error]! : otherwise)
}

interface PutAnswer {
  readonly ok: boolean
  readonly status: number
  readonly header: (name: string) => string | null
}

interface PutOptions {
  readonly headers?: Readonly<Record<string, string>>
  readonly onProgress?: (sent: {
    readonly loaded: number
    readonly total: number
    readonly lengthComputable: boolean
  }) => void
  /** The error for a connection that failed. */
  readonly networkError: () => Error
}

/**
 * Uses XMLHttpRequest, if there is one, since `fetch` can't tell how much of a body has been sent.
 */
export const putWithProgress = (
  address: string,
  body: Blob,
  { headers = {}, onProgress, networkError }: PutOptions,
): Promise<PutAnswer> => {
  if (typeof XMLHttpRequest === "undefined") {
    return plainFetch(address, { method: "PUT", headers, body }).then(
      ({ ok, status, headers }) => ({ ok, status, header: name => headers.get(name) }),
      () => {
        throw networkError()
      },
    )
  }
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest()
    request.open("PUT", address)
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value)
    request.upload.onprogress = ({ loaded, total, lengthComputable }) =>
      onProgress?.({ loaded, total, lengthComputable })
    request.onload = () => {
      const { status } = request
      const header = (name: string) => request.getResponseHeader(name)
      resolve({ ok: status >= 200 && status < 300, status, header })
    }
    request.onerror = () => reject(networkError())
    request.onabort = request.onerror
    request.send(body)
  })
}
