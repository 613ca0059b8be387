import { plainFetch } from "../api/apiClient.ts"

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
  /** Where no request tells of its progress, send without it instead of failing. */
  readonly fetchFallback?: boolean
}

/** `fetch` cannot tell how much of a body has left, so this asks the older kind of request. */
export const putWithProgress = (
  address: string,
  body: Blob,
  { headers = {}, onProgress, networkError, fetchFallback = false }: PutOptions,
): Promise<PutAnswer> => {
  if (typeof XMLHttpRequest === "undefined" && fetchFallback) {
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
