import { createBrowserLocks } from "./browserLocks.ts"

/** The items of a local storage. Browsers write them to the disk late, so after a crash old ones come back. */
export class StoredItems extends Map<string, string> {
  private readonly changes: { readonly at: number; readonly key: string; readonly old?: string }[] =
    []

  private note(key: string) {
    const old = this.get(key)
    this.changes.push({ at: Date.now(), key, ...(old !== undefined && { old }) })
  }
  override set(key: string, value: string) {
    this.note(key)
    return super.set(key, value)
  }
  override delete(key: string) {
    this.note(key)
    return super.delete(key)
  }
  /** Brings back the items as they were at that time, in epoch milliseconds. */
  goBackTo(time: number) {
    while (this.changes.length && this.changes.at(-1)!.at > time) {
      const { key, old } = this.changes.pop()!
      if (old === undefined) super.delete(key)
      else super.set(key, old)
    }
  }
}

/**
 * The browser's globals that the device's code uses, with a set for each page. Storage outlives the
 * page, as in a browser.
 */
export class MemoryStorage implements Storage {
  private readonly items: Map<string, string>
  private readonly tell: (key: string, newValue: string | null) => void

  /** Tabs share the items, and each is told when another one stores something. */
  constructor(items = new Map<string, string>(), tell: MemoryStorage["tell"] = () => {}) {
    this.items = items
    this.tell = tell
  }

  get length() {
    return this.items.size
  }
  key(index: number) {
    return [...this.items.keys()][index] ?? null
  }
  getItem(key: string) {
    return this.items.get(key) ?? null
  }
  setItem(key: string, value: string) {
    this.items.set(key, String(value))
    this.tell(key, String(value))
  }
  removeItem(key: string) {
    if (this.items.delete(key)) this.tell(key, null)
  }
  clear() {
    this.items.clear()
  }
}

/** Called for each upload that the server has answered, with the request and the answer. */
export type OnUpload = (request: string, answer: string) => void

interface PageGlobals {
  readonly globals: Record<string, unknown>
  setOnline(online: boolean): void
  /** Stops all timers and requests, as if the process had ended. */
  kill(): void
}

export const createPageGlobals = (options: {
  readonly url: string
  readonly cookie: string
  readonly storage: Storage
  /** The locks of the browser to which the page belongs. */
  readonly locks?: ReturnType<typeof createBrowserLocks>
  readonly onUpload?: OnUpload | undefined
}): PageGlobals => {
  const events = new EventTarget()
  const timers = new Set<NodeJS.Timeout>()
  const sessionStorage = new MemoryStorage()
  let online = true
  let alive = true
  let end = () => {}
  const pageEnd = new Promise<void>(resolve => {
    end = resolve
  })
  const locks = (options.locks ?? createBrowserLocks())(() => alive, pageEnd)

  const timer =
    (start: typeof setTimeout | typeof setInterval) =>
    (work: (...values: unknown[]) => void, ms?: number, ...values: unknown[]) => {
      const handle = (start as typeof setTimeout)(() => {
        if (start === setTimeout) timers.delete(handle)
        work(...values)
      }, ms)
      if (alive) timers.add(handle)
      else clearTimeout(handle)
      return handle
    }
  const stopTimer = (handle?: NodeJS.Timeout) => {
    if (handle) timers.delete(handle)
    clearTimeout(handle)
  }

  const pageFetch = async (address: string | URL | Request, init: RequestInit = {}) => {
    const request = new Request(new URL(address as string, options.url), init)
    request.headers.set("cookie", options.cookie)
    const settled = fetch(request)
    try {
      const response = await settled
      if (options.onUpload && request.url.endsWith("/api/sync/upload") && response.ok) {
        options.onUpload(String(init.body), await response.clone().text())
      }
      return alive ? response : await new Promise<never>(() => {})
    } catch (error) {
      if (alive) throw error
      return new Promise<never>(() => {})
    }
  }

  return {
    globals: {
      fetch: pageFetch,
      localStorage: options.storage,
      sessionStorage,
      navigator: {
        userAgent: "test",
        language: "en",
        languages: ["en"],
        locks,
        get onLine() {
          return online
        },
      },
      addEventListener: events.addEventListener.bind(events),
      removeEventListener: events.removeEventListener.bind(events),
      dispatchEvent: events.dispatchEvent.bind(events),
      setTimeout: timer(setTimeout),
      setInterval: timer(setInterval),
      clearTimeout: stopTimer,
      clearInterval: stopTimer,
    },
    setOnline: next => {
      if (next === online) return
      online = next
      events.dispatchEvent(new Event(next ? "online" : "offline"))
    },
    kill: () => {
      alive = false
      end()
      for (const handle of timers) clearTimeout(handle)
    },
  }
}
