import { parseJsonText } from "#shared/lib/parseJsonText.ts"

/**
 * Local storage, or null where the browser has none or forbids it. Only this file uses the storage,
 * and it never throws, since the storage may also be full.
 */
export const safeLocalStorage = (): Storage | null => {
  try {
    return globalThis.localStorage ?? null
  } catch {
    return null
  }
}

/** As `safeLocalStorage`, for values that end with the tab. */
export const safeSessionStorage = (): Storage | null => {
  try {
    return globalThis.sessionStorage ?? null
  } catch {
    return null
  }
}

/** Calls `run` when another tab or window of this browser changes the value. */
export const onStoredElsewhere = (key: string, run: () => void): void => {
  if (typeof addEventListener !== "function") return
  addEventListener("storage", event => {
    if ((event as StorageEvent).key === key) run()
  })
}

interface StoredValue<T> {
  read(): T
  /** False when the value could not be stored. */
  write(value: T): boolean
  remove(): boolean
}

interface StoredText extends StoredValue<string | null> {
  /** Unlike a plain read, tells a missing text from a storage that can't be read. */
  tryRead(): { ok: true; text: string | null } | { ok: false }
}

/** Writing null removes the key. */
export const storedText = (key: string, storageNow = safeLocalStorage): StoredText => {
  const attempt = (work: (storage: Storage) => void): boolean => {
    const storage = storageNow()
    if (!storage) return false
    try {
      work(storage)
      return true
    } catch {
      return false
    }
  }
  const remove = () => attempt(storage => storage.removeItem(key))
  const tryRead: StoredText["tryRead"] = () => {
    let text: string | null = null
    const ok = attempt(storage => {
      text = storage.getItem(key)
    })
    return ok ? { ok, text } : { ok }
  }
  return {
    tryRead,
    read: () => {
      const result = tryRead()
      return result.ok ? result.text : null
    },
    write: text => (text === null ? remove() : attempt(storage => storage.setItem(key, text))),
    remove,
  }
}

/** `restore` must return a valid value for any input, including null. */
export const storedJson = <T>(
  key: string,
  restore: (value: unknown) => T,
  storageNow = safeLocalStorage,
): StoredValue<T> => {
  const text = storedText(key, storageNow)
  return {
    read: () => restore(parseJsonText(text.read())),
    write: value => text.write(JSON.stringify(value)),
    remove: text.remove,
  }
}

/** The longest time that browsers allow. */
const cookieAge = 400 * 24 * 60 * 60

/** An empty value removes the cookie. */
export const writeCookie = (name: string, value: string, path: string): void => {
  if (typeof document === "undefined") return
  const secure = location.protocol === "https:" ? "; Secure" : ""
  const age = value ? cookieAge : 0
  try {
    // biome-ignore lint/suspicious/noDocumentCookie: the cookie store is missing in some browsers.
    document.cookie = `${name}=${value}; Path=${path}; Max-Age=${age}; SameSite=Lax${secure}`
  } catch {}
}
