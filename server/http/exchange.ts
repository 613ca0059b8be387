import type { IncomingMessage, ServerResponse } from "node:http"
import type { Account } from "../accounts/accounts.ts"
import type { Store } from "../store/openStore.ts"
import type { SyncService } from "../sync/syncService.ts"

/** One request on its way through the server, with what its handler needs. */
export interface Exchange {
  readonly request: IncomingMessage
  readonly response: ServerResponse
  readonly url: URL
  /** The parts of the path that the route names. */
  readonly params: Readonly<Record<string, string>>
  readonly store: Store
  readonly sync: SyncService
  /** The page that the application starts from. */
  readonly readAppPage: () => Promise<string>
}

/** An exchange of someone who is signed in. */
export interface SignedInExchange extends Exchange {
  readonly account: Account
}

export interface Reply {
  readonly status: number
  readonly headers?: Readonly<Record<string, string | readonly string[]>>
  readonly body?: string | Buffer
}

export const jsonText = (body: string, status = 200): Reply => ({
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

/** A refusal that a handler throws instead of returning its reply. */
export class HttpError extends Error {
  readonly reply: Reply

  constructor(reply: Reply) {
    super(`HTTP ${reply.status}`)
    this.reply = reply
  }
}

export const failure = (status: number, error: string): HttpError =>
  new HttpError(json({ error }, status))

/** Asks the client to come again after some seconds. */
export const busy = (seconds: number): HttpError => {
  const reply = json({ error: "busy" }, 429)
  return new HttpError({ ...reply, headers: { ...reply.headers, "Retry-After": String(seconds) } })
}

export const sendReply = (response: ServerResponse, { status, headers, body }: Reply): void => {
  for (const [name, value] of Object.entries(headers ?? {})) response.setHeader(name, value)
  response.writeHead(status, { "Content-Length": Buffer.byteLength(body ?? "") })
  response.end(response.req.method === "HEAD" ? undefined : body)
}
