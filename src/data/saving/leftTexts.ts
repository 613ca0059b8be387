/**
 * What stands in a field while its page is hidden. Phones end hidden pages without a word; the next page
 * then does with it what leaving the field would have done. Whoever comes back finds the field as it was,
 * and no other device has seen half of a title.
 */
import { notesRead } from "#model/store/outlineStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { currentAccount } from "../account/account.ts"
import { safeLocalStorage, storedText } from "../prefs/localValues.ts"

type LeftKind = "newTask" | "taskLine" | "field"

export interface LeftText {
  readonly kind: LeftKind
  /** Plain data: the next page has nothing else of it. */
  readonly data: unknown
}

const prefix = "plenk-os:left-texts:"

/** Named after the page, which holds a lock of that name for as long as it lives. */
const ownKey = prefix + crypto.randomUUID()

const readers = new Set<() => LeftText | null>()

const userId = (): string | undefined => currentAccount()?.user.id

const noteTexts = (): void => {
  const isHidden = document.visibilityState === "hidden"
  const texts = isHidden ? [...readers].flatMap(read => read() ?? []) : []
  storedText(ownKey).write(texts.length ? JSON.stringify({ user: userId(), texts }) : null)
}

/** `read` answers what has to be known to finish it, or null while there is nothing. */
export const keepWhileHidden = (read: () => LeftText | null): (() => void) => {
  readers.add(read)
  return () => void readers.delete(read)
}

type Finishers = Readonly<Record<LeftKind, (data: never) => unknown>>

const finishTexts = async (key: string, finishers: Finishers): Promise<void> => {
  const stored = storedText(key)
  const left = parseJsonText(stored.read())
  if (!isRecord(left) || left.user !== userId() || !Array.isArray(left.texts)) return
  let texts: readonly LeftText[] = left.texts
  for (const text of texts) {
    try {
      await finishers[text.kind]?.(text.data as never)
    } catch (error) {
      // The disk is full, say. The next page tries again.
      console.error("left text", error)
      continue
    }
    texts = texts.filter(other => other !== text)
    stored.write(texts.length ? JSON.stringify({ ...left, texts }) : null)
  }
}

/** Begins to keep texts, and finishes those of pages that have ended. For the start of a page. */
export const watchLeftTexts = async (finishers: Finishers): Promise<void> => {
  const { locks } = globalThis.navigator ?? {}
  const storage = safeLocalStorage()
  // Without locks nobody knows whether the page that left a text is still there.
  if (!locks || !storage) return
  void locks.request(ownKey, () => new Promise(() => {}))
  document.addEventListener("visibilitychange", noteTexts)
  // Behind those that write at the end of the page.
  addEventListener("pagehide", noteTexts)
  const names = Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? "")
  const keys = names.filter(key => key.startsWith(prefix))
  if (!keys.length) return
  await notesRead()
  for (const key of keys) {
    await locks.request(key, { ifAvailable: true }, lock => lock && finishTexts(key, finishers))
  }
}
