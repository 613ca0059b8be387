/** The page's side of the service worker, which only plain browsers have. */

import { pause } from "../pause.ts"
import { inShellForServiceWorker, isFirefox } from "../platform.ts"
import { reporter } from "../reporter.ts"
import { cachePrefix } from "./requestRules.ts"

interface ServiceWorkerEnvironment {
  readonly dev: boolean
  readonly supported: boolean
  /** Native shells store the application's files themselves. */
  readonly shell: boolean
  readonly enabled: boolean
  /** The query of the page's address. */
  readonly search: string
}

const serviceWorkerEnvironment = (): ServiceWorkerEnvironment => ({
  dev: import.meta.env.DEV,
  supported: "serviceWorker" in navigator && isSecureContext,
  shell: inShellForServiceWorker(),
  enabled: true,
  search: location.search,
})

/**
 * `?nosw` in the address turns the worker off, for people who suspect that it is
 * the reason why nothing opens.
 */
const isRefused = (search: string): boolean => new URLSearchParams(search).has("nosw")

export const serviceWorkerAction = ({
  dev,
  supported,
  shell,
  enabled,
  search,
}: ServiceWorkerEnvironment): "skip" | "register" | "unregister" => {
  if (dev || !supported) return "skip"
  return shell || !enabled || isRefused(search) ? "unregister" : "register"
}

const scope = "/app/"

const log = (message: string): void => reporter.breadcrumb("pwa", message)

const pauseUntil = (deadline: number): Promise<void> => pause(Math.max(0, deadline - Date.now()))

/** Waits for the event, but not for longer than the time. Resolves to whether the event came. */
const eventBefore = async (
  target: EventTarget,
  name: string,
  deadline: number,
  isDone: () => boolean = () => true,
): Promise<boolean> => {
  let listener = () => {}
  const happened = new Promise<boolean>(resolve => {
    listener = () => {
      if (isDone()) resolve(true)
    }
    target.addEventListener(name, listener)
  })
  const result = await Promise.race([happened, pauseUntil(deadline).then(() => false)])
  target.removeEventListener(name, listener)
  return result
}

/** Browsers end an installation that takes longer. */
const longestInstall = 600_000

/** Resolves to whether the browser has a worker, with all files of the application. */
const registerServiceWorker = async (): Promise<boolean> => {
  try {
    const registration = await navigator.serviceWorker.register(`${scope}sw.js`, {
      scope,
      updateViaCache: "none",
    })
    const { installing, active } = registration
    if (!active && installing?.state === "installing") {
      const deadline = Date.now() + longestInstall
      await eventBefore(installing, "statechange", deadline)
    }
    return Boolean(registration.active ?? registration.waiting)
  } catch (error) {
    log(`service worker register failed: ${error}`)
    return false
  }
}

/**
 * A browser gives up a new worker when one of its files doesn't arrive. The next try goes on with the
 * files that are there, or the application couldn't be opened without a network.
 */
const storeApplication = async (): Promise<void> => {
  let delay = 15_000
  while (!(await registerServiceWorker())) {
    await eventBefore(window, "online", Date.now() + delay)
    delay = Math.min(2 * delay, 600_000)
  }
}

const unregisterServiceWorkers = async (): Promise<void> => {
  try {
    for (const registration of await navigator.serviceWorker.getRegistrations()) {
      if (new URL(registration.scope).pathname.startsWith(scope)) await registration.unregister()
    }
    for (const name of await caches.keys()) {
      if (name.startsWith(cachePrefix)) await caches.delete(name)
    }
  } catch {}
}

/**
 * Asks the browser not to delete the notes when the disk gets full. Firefox asks the user, who only
 * understands the question right after pressing a button about it.
 */
export const requestPersistentStorage = async ({
  isPressed = false,
} = {}): Promise<"unsupported" | "already" | "unasked" | "granted" | "denied"> => {
  const storage = navigator.storage as Partial<StorageManager> | undefined
  try {
    if (!storage?.persist) return "unsupported"
    if (await storage.persisted?.()) return "already"
    if (isFirefox() && !isPressed) return "unasked"
    return (await storage.persist()) ? "granted" : "denied"
  } catch {
    return "unsupported"
  }
}

const setUp = async (): Promise<void> => {
  const action = serviceWorkerAction(serviceWorkerEnvironment())
  if (action === "register") void storeApplication()
  if (action === "unregister") await unregisterServiceWorkers()
  log(`persistent storage: ${await requestPersistentStorage()}`)
}

let started = false

/**
 * Registers the worker once the notes are shown and the page has loaded, since its
 * downloads would delay them.
 */
export const initServiceWorker = async (notesShown: Promise<unknown>): Promise<void> => {
  if (!isRefused(location.search)) await notesShown
  if (started) return
  started = true
  const later = () => void setTimeout(setUp)
  if (document.readyState === "complete") later()
  else addEventListener("load", later, { once: true })
}

// Updates

interface TakeoverLimits {
  /** How long finding and installing a new worker may take, in milliseconds. */
  readonly update: number
  readonly takeover: number
}

/** Lets a new build's worker serve the next load of the page. Resolves to whether a new worker took over. */
const applyWaitingServiceWorker = async ({
  update = 15_000,
  takeover = 3000,
}: Partial<TakeoverLimits> = {}): Promise<boolean> => {
  const container = navigator.serviceWorker
  const registration = await container.getRegistration(scope)
  if (!registration || !container.controller) return false
  const deadline = Date.now() + update
  await Promise.race([registration.update().catch(() => {}), pauseUntil(deadline)])
  const { installing } = registration
  if (installing?.state === "installing") {
    await eventBefore(installing, "statechange", deadline, () => installing.state !== "installing")
  }
  const { waiting } = registration
  if (!waiting) return false
  const changed = eventBefore(container, "controllerchange", Date.now() + takeover)
  waiting.postMessage({ type: "SKIP_WAITING" })
  return changed
}

export const updateServiceWorkerNow = async (): Promise<void> => {
  try {
    if ("serviceWorker" in navigator) await applyWaitingServiceWorker()
  } catch {}
}
