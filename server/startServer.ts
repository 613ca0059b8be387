import { readFile } from "node:fs/promises"
import { createServer, type IncomingMessage, type Server } from "node:http"
import type { AddressInfo } from "node:net"
import { join, resolve } from "node:path"
import { accountOfSession } from "./accounts/accounts.ts"
import { siteOf } from "./accounts/signInBrake.ts"
import { expireExports, resumeExports } from "./exports/exportJobs.ts"
import { pauseRunning } from "./fairness/crashes.ts"
import { NeedsMemory } from "./fairness/memoryBudget.ts"
import { ownerAt } from "./fairness/owners.ts"
import { deletionDate } from "./history/deletionDate.ts"
import { eraseDeletedNotes } from "./history/eraseDeleted.ts"
import { pruneHistory } from "./history/pastNotes.ts"
import { createRouter, type Exchange, type Route } from "./http/exchange.ts"
import { busy, failure, HttpError, json, type Reply, redirect, sendReply } from "./http/reply.ts"
import { addressOf, hostOf, isCrossSite, isOwnHost, sessionOf } from "./http/requestHead.ts"
import { countRequest } from "./http/requestRoom.ts"
import { serveStatic } from "./http/sendFile.ts"
import { resumeImports } from "./imports/runImport.ts"
import { keepTextsFor } from "./read/noteTexts.ts"
import { routes } from "./routes.ts"
import { installOfficialTemplates } from "./store/officialTemplates.ts"
import { openOwnStore, type Store } from "./store/openStore.ts"
import { findOwnRow } from "./store/ownRows.ts"
import { shrinkDatabase, shrinkOldDatabase } from "./store/spareRoom.ts"
import { createSyncService, type SyncOptions } from "./sync/syncService.ts"
import { mergeDuplicates, watchEarlierDuplicates } from "./upload/datedDuplicates.ts"

/** Serves the application's files. */
interface AppSource {
  readonly serve: (exchange: Exchange) => Promise<Reply | undefined>
  readonly readPage: () => Promise<string>
}

export interface ServerOptions extends SyncOptions {
  readonly dataDir: string
  /** The port to listen on. 0 takes any free one. */
  readonly port?: number
  /** The address to listen on. The default can only be reached from this machine. */
  readonly host?: string
  /** Names under which people reach the server, besides its address and `localhost`. */
  readonly publicHosts?: readonly string[]
  /** Whether only those who have an account can sign in. */
  readonly isClosed?: boolean
  /** The folder with the built application. */
  readonly appDir?: string
  /** Serves the application from elsewhere than `appDir`, as from its sources during development. */
  readonly serveApp?: (server: Server) => Promise<AppSource>
  /** The oldest build whose clients may use the server. Older ones are told to update. */
  readonly minBuild?: number
  /**
   * Called for every request, for tests: it can answer by itself, or change or spoil the answer of `next`.
   */
  readonly intercept?: (
    request: IncomingMessage,
    next: () => Promise<Reply | undefined>,
  ) => Promise<Reply | undefined>
}

export interface RunningServer {
  readonly url: string
  readonly port: number
  readonly store: Store
  close(): Promise<void>
}

const unknownHost = new HttpError({
  status: 421,
  headers: { "Content-Type": "text/plain; charset=utf-8" },
  body: "morvi-os doesn't go by this name. Name it in the setting PUBLIC_HOST.\n",
})

const loggedOrigins = new Set<string>()
const mostLogged = 20

/** Refuses a change that another site's page asked for. A proxy that hides the asked host looks the same. */
const crossSiteRefusal = (request: IncomingMessage): HttpError => {
  const origin = String(request.headers.origin).slice(0, 200)
  const text = `A page of ${origin} wants to change something here, but this server was asked as ${hostOf(request)}. If both are the same, the proxy between them has to pass on Host; in nginx: proxy_set_header Host $http_host;`
  if (!loggedOrigins.has(origin) && loggedOrigins.size < mostLogged) {
    loggedOrigins.add(origin)
    console.warn(text)
  }
  const headers = { "Content-Type": "text/plain; charset=utf-8", "Cache-Control": "no-store" }
  return new HttpError({ status: 403, headers, body: `${text}\n` })
}

/**
 * In bytes. Shorter answers are sent even if the memory is full: what was asked for is done, as the start of
 * an import, and the client would ask for it again.
 */
const shortAnswer = 16 * 1024

/** After this time, a client begins again that was refused for the memory that others have. */
const retrySeconds = 2

/**
 * Kept by browsers for a month, in seconds: without a network, the device's copy of the application only answers
 * below `/app/`.
 */
const toApp = (rest = ""): Reply => ({
  ...redirect(`/app/${rest}`, { "Cache-Control": `private, max-age=${30 * 24 * 3600}` }),
  status: 302,
})

/** Without a build, the sign-in page is put into this page. */
const emptyPage = "<!doctype html><title></title><body></body>"

const builtApp = (folder: string): AppSource => ({
  serve: serveStatic(folder, "/app/"),
  readPage: () => readFile(join(folder, "index.html"), "utf8").catch(() => emptyPage),
})

const appRoutes = ({ serve }: AppSource): readonly Route[] => [
  { method: "GET", path: "/", open: true, handle: () => toApp() },
  { method: "GET", path: "/app", open: true, handle: () => toApp() },
  { method: "GET", path: "/app/*", open: true, handle: serve },
  // The form in which people share links to objects. The application's own routes are in the fragment.
  {
    method: "GET",
    path: "/o/*",
    open: true,
    handle: ({ url }) => toApp(`#${url.pathname}${url.search}`),
  },
]

/** Starts the repeated work of the server and returns a function that ends it. */
const startUpkeep = (store: Store): (() => void) => {
  watchEarlierDuplicates(store)
  resumeExports(store)
  const repeat = (ms: number, work: () => unknown) =>
    setInterval(async () => {
      try {
        if (store.db.open) await work()
      } catch (error) {
        // The work that wasn't done is found again in the next round.
        console.error("upkeep", error)
      }
    }, ms).unref()
  const timers = [
    // Often, since until then the lines of one day can stand in two notes.
    repeat(1000, () => mergeDuplicates(store, new Date())),
    repeat(10_000, () => {
      const date = deletionDate(store)
      pruneHistory(store, date)
      eraseDeletedNotes(store, date)
      shrinkDatabase(store)
      expireExports(store, new Date())
    }),
  ]
  return () => {
    for (const timer of timers) clearInterval(timer)
  }
}

const serve = async (store: Store, options: ServerOptions): Promise<RunningServer> => {
  const { port = 4310, host = "127.0.0.1", appDir = "dist/app", minBuild = 0 } = options
  const { isClosed = false } = options
  const names = [host, ...(options.publicHosts ?? [])]
  const { serveApp = async () => builtApp(resolve(appDir)) } = options
  const { intercept = (_request, next) => next() } = options
  shrinkOldDatabase(store)
  installOfficialTemplates(store)
  const sync = createSyncService(store, options)
  // Proxies keep connections for a minute. If the server closed one first, its next request would fail.
  const server = createServer({ requestTimeout: 3_600_000, keepAliveTimeout: 65_000 })
  const app = await serveApp(server)
  const findRoute = createRouter([...routes, ...appRoutes(app)])

  const answer = async (exchange: Omit<Exchange, "params">): Promise<Reply | undefined> => {
    const { request, url } = exchange
    if (isCrossSite(request)) throw crossSiteRefusal(request)
    const build = request.headers["x-client-build"]
    if (build !== undefined && !(Number(build) >= minBuild)) return json({ minBuild }, 426)
    const method = request.method === "HEAD" ? "GET" : (request.method ?? "")
    const found = findRoute(method, url.pathname)
    if (found === "wrong_method") throw failure(405, "wrong_method")
    if (!found) throw failure(404, "not_found")
    const { route, params } = found
    if (route.open) {
      countRequest(request, exchange.response, siteOf(addressOf(request)))
      return route.handle({ ...exchange, params })
    }
    const session = sessionOf(request)
    const account = session && accountOfSession(store, session)
    // A tab names the account that it was opened for. Another one may have signed in since.
    const meant = request.headers["x-account"]
    if (!account || (meant ?? account.id) !== account.id) throw failure(401, "signed_out")
    const owner = ownerAt(store, account.id, siteOf(addressOf(request)))
    const part = route.saves ? "saving" : "reading"
    const room = countRequest(request, exchange.response, owner, part)
    keepTextsFor(store, account)
    for (const [name, table] of Object.entries(route.names ?? {})) {
      if (table && !findOwnRow(store, account.id, table, params[name]!)) {
        throw failure(404, "not_found")
      }
    }
    const reply = await route.handle({ ...exchange, params, account })
    if (!reply?.body || exchange.response.destroyed) return reply
    const bytes = Buffer.byteLength(reply.body)
    if (!room.take(bytes) && bytes > shortAnswer) throw busy(retrySeconds)
    room.waits = true
    return reply
  }

  server.on("request", async (request, response) => {
    response.setHeader("X-Content-Type-Options", "nosniff")
    // No other site may show the application in a frame.
    response.setHeader("Content-Security-Policy", "frame-ancestors 'none'")
    response.setHeader("X-Frame-Options", "DENY")
    try {
      if (!isOwnHost(request.headers.host, names)) throw unknownHost
      const { url: path = "/" } = request
      if (!URL.canParse(path, "http://local")) throw failure(400, "invalid_path")
      const url = new URL(path, "http://local")
      const reply = await intercept(request, () =>
        answer({ request, response, url, store, sync, isClosed, readAppPage: app.readPage }),
      )
      if (reply) sendReply(response, reply)
    } catch (thrown) {
      // The client gives its memory back, too, and begins again.
      const error = thrown instanceof NeedsMemory ? busy(retrySeconds) : thrown
      // A connection that breaks while a request arrives, as on a phone, is no fault of the server.
      const isCut = error === request.errored
      if (!isCut && !(error instanceof HttpError)) {
        console.error(request.method, request.url, error)
      }
      if (response.headersSent || response.destroyed) response.destroy()
      else
        sendReply(
          response,
          error instanceof HttpError ? error.reply : json({ error: "server_error" }, 500),
        )
    }
  })
  server.on("upgrade", (request, socket, head) => {
    if (!isOwnHost(request.headers.host, names)) socket.destroy()
    else if (request.url === "/sync-service/sync/stream") sync.upgrade(request, socket, head)
    // The development server has web sockets of its own.
    else if (!options.serveApp) socket.destroy()
  })

  await new Promise<void>((started, failed) => {
    server.once("error", failed)
    server.listen(port, host, () => {
      server.off("error", failed)
      started()
    })
  })

  const stopUpkeep = startUpkeep(store)
  resumeImports(store)
  const address = server.address() as AddressInfo
  const name = address.family === "IPv6" ? `[${address.address}]` : address.address
  return {
    url: `http://${name}:${address.port}`,
    port: address.port,
    store,
    close: async () => {
      const closed = new Promise(done => server.close(done))
      stopUpkeep()
      sync.close()
      server.closeAllConnections()
      await closed
      pauseRunning(store)
      store.close()
    },
  }
}

export const startServer = async (options: ServerOptions): Promise<RunningServer> => {
  const store = openOwnStore(options.dataDir)
  try {
    return await serve(store, options)
  } catch (error) {
    // Otherwise the folder would stay locked for the next attempt, for example after a full disk.
    store.close()
    throw error
  }
}
