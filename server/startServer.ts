import { readFile } from "node:fs/promises"
import { createServer, type IncomingMessage, type Server } from "node:http"
import type { AddressInfo } from "node:net"
import { join, resolve } from "node:path"
import { accountOfSession } from "./accounts/accounts.ts"
import { expireExports, resumeExports } from "./exports/exportJobs.ts"
import { createAllowances } from "./fairness/fairShares.ts"
import { eraseDeletedNotes } from "./history/eraseDeleted.ts"
import { pruneHistory } from "./history/pastNotes.ts"
import { createRouter, type Exchange, type Route } from "./http/exchange.ts"
import { busy, failure, HttpError, json, type Reply, redirect, sendReply } from "./http/reply.ts"
import { hostOf, isForeign, isOwnHost, sessionOf } from "./http/requestHead.ts"
import { serveStatic } from "./http/sendFile.ts"
import { resumeImports } from "./imports/runImport.ts"
import { keepTextsFor } from "./read/noteTexts.ts"
import { routes } from "./routes.ts"
import { installOfficialTemplates } from "./store/officialTemplates.ts"
import { openOwnStore, type Store } from "./store/openStore.ts"
import { findOwnRow } from "./store/ownRows.ts"
import { giveRoomBack, mayGiveRoomBack } from "./store/spareRoom.ts"
import { createSyncService, type SyncOptions } from "./sync/syncService.ts"
import { foldDuplicates, watchEarlierDuplicates } from "./upload/datedDuplicates.ts"

/** Where the application comes from. */
interface AppSource {
  readonly serve: (exchange: Exchange) => Promise<Reply | undefined>
  readonly readPage: () => Promise<string>
}

export interface ServerOptions extends SyncOptions {
  readonly dataDir: string
  /** 0 takes any free port. */
  readonly port?: number
  /** Only this machine can reach the server unless another address is given. */
  readonly host?: string
  /** Names under which people reach the server, beside its address and `localhost`. */
  readonly publicHosts?: readonly string[]
  /** The built application. */
  readonly appDir?: string
  /** Serves the application in some other way than from `appDir`. */
  readonly serveApp?: (server: Server) => Promise<AppSource>
  /** Clients of an older build are told to update. */
  readonly minBuild?: number
  /** Stands around every request: may answer by itself, or spoil the answer of `next` in a test. */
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

const toldOrigins = new Set<string>()
const mostTold = 20

/** Either another site's page has sent it, or a proxy doesn't say which host was asked. */
const foreignOrigin = (request: IncomingMessage): HttpError => {
  const origin = String(request.headers.origin).slice(0, 200)
  const text = `A page of ${origin} wants to change something here, but this server was asked as ${hostOf(request)}. If both are the same, the proxy between them has to pass on Host; in nginx: proxy_set_header Host $http_host;`
  if (!toldOrigins.has(origin) && toldOrigins.size < mostTold) {
    toldOrigins.add(origin)
    console.warn(text)
  }
  const headers = { "Content-Type": "text/plain; charset=utf-8", "Cache-Control": "no-store" }
  return new HttpError({ status: 403, headers, body: `${text}\n` })
}

/** Answers that nobody fetches stay in memory. */
const unfetched = createAllowances(64 * 1024 * 1024)

const toApp = (): Reply => redirect("/app/")

/** Without a build there still is a page to sign in at. */
const emptyPage = "<!doctype html><title></title><body></body>"

const builtApp = (folder: string): AppSource => ({
  serve: serveStatic(folder, "/app/"),
  readPage: () => readFile(join(folder, "index.html"), "utf8").catch(() => emptyPage),
})

const appRoutes = ({ serve }: AppSource): readonly Route[] => [
  { method: "GET", path: "/", open: true, handle: toApp },
  { method: "GET", path: "/app", open: true, handle: toApp },
  { method: "GET", path: "/app/*", open: true, handle: serve },
  // A link to an object as people share it; the application keeps its own routes in the fragment.
  {
    method: "GET",
    path: "/o/*",
    open: true,
    handle: ({ url }) => redirect(`/app/#${url.pathname}${url.search}`),
  },
]

/** Puts in order what only time tells. Returns the way to end it. */
const startUpkeep = (store: Store): (() => void) => {
  watchEarlierDuplicates(store)
  resumeExports(store)
  const repeat = (ms: number, work: () => unknown) =>
    setInterval(async () => {
      try {
        if (store.db.open) await work()
      } catch (error) {
        // What was left is found again in the next round.
        console.error("upkeep", error)
      }
    }, ms).unref()
  const timers = [
    // Somebody may be looking at half of a day.
    repeat(1000, () => foldDuplicates(store, new Date())),
    repeat(10_000, () => {
      pruneHistory(store, new Date())
      eraseDeletedNotes(store, new Date())
      giveRoomBack(store)
      expireExports(store, new Date())
    }),
  ]
  return () => {
    for (const timer of timers) clearInterval(timer)
  }
}

const serve = async (store: Store, options: ServerOptions): Promise<RunningServer> => {
  const { port = 4310, host = "127.0.0.1", appDir = "dist/app", minBuild = 0 } = options
  const names = [host, ...(options.publicHosts ?? [])]
  const { serveApp = async () => builtApp(resolve(appDir)) } = options
  const { intercept = (_request, next) => next() } = options
  mayGiveRoomBack(store)
  installOfficialTemplates(store)
  const sync = createSyncService(store, options)
  // Who keeps a connection, as a proxy does for a minute, mustn't find it closed with the next request.
  const server = createServer({ requestTimeout: 3_600_000, keepAliveTimeout: 65_000 })
  const app = await serveApp(server)
  const findRoute = createRouter([...routes, ...appRoutes(app)])

  const answer = async (exchange: Omit<Exchange, "params">): Promise<Reply | undefined> => {
    const { request, url } = exchange
    if (isForeign(request)) throw foreignOrigin(request)
    const build = request.headers["x-client-build"]
    if (build !== undefined && !(Number(build) >= minBuild)) return json({ minBuild }, 426)
    const method = request.method === "HEAD" ? "GET" : (request.method ?? "")
    const found = findRoute(method, url.pathname)
    if (found === "wrong_method") throw failure(405, "wrong_method")
    if (!found) throw failure(404, "not_found")
    const { route, params } = found
    if (route.open) return route.handle({ ...exchange, params })
    const session = sessionOf(request)
    const account = session && accountOfSession(store, session)
    // A tab that is still open speaks for whoever was signed in when it opened.
    const meant = request.headers["x-account"]
    if (!account || (meant ?? account.id) !== account.id) throw failure(401, "signed_out")
    keepTextsFor(store, account)
    for (const [name, table] of Object.entries(route.names ?? {})) {
      if (table && !findOwnRow(store, account.id, table, params[name]!)) {
        throw failure(404, "not_found")
      }
    }
    const reply = await route.handle({ ...exchange, params, account })
    if (!reply?.body || exchange.response.destroyed) return reply
    const size = Buffer.byteLength(reply.body)
    if (!unfetched.take(account.id, size)) throw busy(5)
    exchange.response.once("close", () => unfetched.leave(account.id, size))
    return reply
  }

  server.on("request", async (request, response) => {
    response.setHeader("X-Content-Type-Options", "nosniff")
    // Nothing here is ever shown inside another page.
    response.setHeader("Content-Security-Policy", "frame-ancestors 'none'")
    response.setHeader("X-Frame-Options", "DENY")
    try {
      if (!isOwnHost(request.headers.host, names)) throw unknownHost
      const { url: path = "/" } = request
      if (!URL.canParse(path, "http://local")) throw failure(400, "invalid_path")
      const url = new URL(path, "http://local")
      const reply = await intercept(request, () =>
        answer({ request, response, url, store, sync, readAppPage: app.readPage }),
      )
      if (reply) sendReply(response, reply)
    } catch (error) {
      // A phone may lose its network in the middle of what it sends.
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
    // Otherwise whoever serves the application may have sockets of their own.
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
      store.close()
    },
  }
}

export const startServer = async (options: ServerOptions): Promise<RunningServer> => {
  const store = openOwnStore(options.dataDir)
  try {
    return await serve(store, options)
  } catch (error) {
    // Whoever tries again, as on a full disk, would find the folder taken.
    store.close()
    throw error
  }
}
