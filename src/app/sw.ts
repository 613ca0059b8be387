/**
 * The service worker. With it the application opens without a network, and at once on a slow one.
 */
import { hasBrowserFiles } from "#shared/lib/browserFiles.ts"
import {
  classifyRequest,
  isCacheable,
  isOldShell,
  isOwnPage,
  navigationTimeoutMs,
  parallelDownloads,
  pathInScope,
  type RequestClass,
  runtimeCache,
  shellCache,
  type WorkerBuild,
} from "#shared/lib/pwa/requestRules.ts"

// These types are declared here, since the page's type definitions don't include service workers.
interface WorkerEvent extends Event {
  /**
   * Keeps the worker alive until the promise settles. In an install event, a rejection also makes
   * the installation fail.
   */
  waitUntil(work: Promise<unknown>): void
}
interface FetchEvent extends WorkerEvent {
  readonly request: Request
  /**
   * Has to be called while the event is being dispatched, so the answer is passed as a promise and
   * not awaited first.
   */
  respondWith(answer: Promise<Response>): void
}
interface WorkerEvents {
  install: WorkerEvent
  activate: WorkerEvent
  message: MessageEvent
  fetch: FetchEvent
}
interface WorkerScope {
  readonly registration: { readonly scope: string }
  readonly clients: { claim(): Promise<void> }
  skipWaiting(): Promise<void>
  addEventListener<Name extends keyof WorkerEvents>(
    name: Name,
    listener: (event: WorkerEvents[Name]) => void,
  ): void
  /**
   * Read once as the script starts, so the global has to be set by then.
   */
  readonly __MORVI_SW__: WorkerBuild
}

const worker = globalThis as unknown as WorkerScope
const build = worker.__MORVI_SW__
const { scope } = worker.registration
const precached = new Set(build.precache)

const openShell = () => caches.open(shellCache(build))

// Installing

const download = async (path: string): Promise<Response> => {
  // Makes the browser ask the server again, so that its HTTP cache can't slip an outdated file
  // into the shell of a new build.
  const response = await fetch(new URL(path, scope), { cache: "no-cache" })
  const isOwn =
    isCacheable(response, path) &&
    (path !== "index.html" || isOwnPage(await response.clone().text(), build))
  // The error travels through precache to the install event, so a build with a file missing or
  // foreign never takes over.
  if (!isOwn) throw new Error(`precache ${path}: ${response.status}`)
  return response
}

const storeInShell = async (cache: Cache, path: string): Promise<void> => {
  const url = new URL(path, scope).href
  // What an interrupted installation of this build has stored is kept, and the next attempt goes
  // on from there.
  if (await cache.match(url)) return
  // The names of assets change with their content, so a file of an earlier build can be used again.
  const copy = path.startsWith("assets/") ? await caches.match(url) : undefined
  await cache.put(url, copy && isCacheable(copy, path) ? copy : await download(path))
}

const precache = async (): Promise<void> => {
  const cache = await openShell()
  const more = (await hasBrowserFiles()) ? [] : build.precacheWithoutFiles
  // An iterator and not the array: all downloads take from this one queue, so each path is handled
  // once. With the array, every loop would go through all the paths.
  const paths = [...build.precache, ...more].values()
  const takeFromQueue = async () => {
    for (const path of paths) await storeInShell(cache, path)
  }
  await Promise.all(Array.from({ length: parallelDownloads }, takeFromQueue))
}

// Taking over

const removeOldFiles = async (): Promise<void> => {
  const names = await caches.keys()
  await Promise.all(names.filter(name => isOldShell(name, build)).map(name => caches.delete(name)))
  const assets = new Set(build.assets)
  const runtime = await caches.open(runtimeCache)
  for (const { url } of await runtime.keys()) {
    const path = pathInScope(url, scope) ?? ""
    const isOld = path.startsWith("assets/") && !assets.has(path)
    const stored = isOld ? undefined : await runtime.match(url)
    // An asset that this build doesn't list goes without being read, as `stored` stays undefined.
    // Everything else stays only if its stored response still passes isCacheable.
    if (!stored || !isCacheable(stored, path)) await runtime.delete(url)
  }
}

// Answering

const storeCopy = async (request: Request, response: Response): Promise<void> => {
  const cache = await caches.open(runtimeCache)
  await cache.put(request, response)
}

const fetchAndStore = async (event: FetchEvent): Promise<Response> => {
  const response = await fetch(event.request)
  if (isCacheable(response, pathInScope(event.request.url, scope) ?? "")) {
    // The copy is made before the page reads the body, which can be read only once. A failure to
    // store is ignored, since the page has its answer anyway.
    event.waitUntil(storeCopy(event.request, response.clone()).catch(() => {}))
  }
  return response
}

/** On a full disk Firefox can't even read its caches; then the network is used. */
const orNothing = (stored: Promise<Response | undefined>): Promise<Response | undefined> =>
  stored.catch(() => undefined)

const storedPage = async (): Promise<Response | undefined> =>
  (await openShell()).match(new URL("index.html", scope).href)

const storedAtRunTime = async (request: Request): Promise<Response | undefined> =>
  (await caches.open(runtimeCache)).match(request)

const answers: Record<Exclude<RequestClass, "pass">, (event: FetchEvent) => Promise<Response>> = {
  navigate: async ({ request }) => {
    const network = fetch(request)
    const timeout = new Promise<null>(resolve => setTimeout(resolve, navigationTimeoutMs, null))
    const response = await Promise.race([network, timeout]).catch(() => null)
    // Answers such as 404 are passed on. Only a server error, a timeout or a failed request leads
    // to the stored page.
    if (response && response.status < 500) return response
    // Without a stored page, the server's error is shown if there was one. After a timeout, the
    // slow request is awaited after all, and after a failure it rejects again.
    return (await orNothing(storedPage())) ?? response ?? network
  },

  "cache-first": async event =>
    (await orNothing(caches.match(event.request))) ?? fetchAndStore(event),

  swr: async event => {
    const stored = await orNothing(storedAtRunTime(event.request))
    const fresh = fetchAndStore(event)
    if (!stored) return fresh
    // The page gets the stored copy now, and the next request the fresh one. Offline, the refresh
    // fails without consequence.
    event.waitUntil(fresh.catch(() => {}))
    return stored
  },
}

worker.addEventListener("install", event => event.waitUntil(precache()))

// Old files go first; only then does the worker take control of pages that are already open.
worker.addEventListener("activate", event =>
  event.waitUntil(removeOldFiles().then(() => worker.clients.claim())),
)

worker.addEventListener("message", ({ data }) => {
  if ((data as { type?: unknown } | null)?.type === "SKIP_WAITING") void worker.skipWaiting()
})

worker.addEventListener("fetch", event => {
  const kind = classifyRequest(event.request, scope, precached)
  if (kind !== "pass") event.respondWith(answers[kind](event))
})
