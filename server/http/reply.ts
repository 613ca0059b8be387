import type { ServerResponse } from "node:http"

export interface Reply {
  readonly status: number
  readonly headers?: Readonly<Record<string, string | readonly string[]>>
  readonly body?: string | Buffer
}

export const jsonText = (body: string | Buffer, status = 200): Reply => ({
  status,
  headers: { "Content-Type": "application/json; charset=utf-8", "Cache-Control": "no-store" },
  body,
})

export const json = (value: unknown, status?: number): Reply =>
  jsonText(JSON.stringify(value), status)

export const redirect = (location: string, headers?: Reply["headers"]): Reply => ({
  status: 303,
  headers: { Location: location, ...headers },
})

/** A reply that a handler throws, to refuse a request. */
export class HttpError extends Error {
  readonly reply: Reply

  constructor(reply: Reply) {
    super(`HTTP ${reply.status}`)
    this.reply = reply
  }
}

export const failure = (status: number, error: string): HttpError =>
  new HttpError(json({ error }, status))

/** Refuses a request and asks the client to repeat it after some seconds. */
export const busy = (seconds: number): HttpError => {
  const reply = json({ error: "busy" }, 429)
  return new HttpError({ ...reply, headers: { ...reply.headers, "Retry-After": String(seconds) } })
}

export const sendReply = (response: ServerResponse, { status, headers, body }: Reply): void => {
  for (const [name, value] of Object.entries(headers ?? {})) response.setHeader(name, value)
  // A text of some megabytes would be encoded several times, while other requests wait.
  const content = Buffer.isBuffer(body) ? body : Buffer.from(body ?? "")
  response.writeHead(status, { "Content-Length": content.length })
  response.end(response.req.method === "HEAD" ? undefined : content)
}
