/**
 * What stands in a field while its page is hidden. Phones end hidden pages without a word; the next page
 * then does with it what leaving the field would have done. Whoever comes back finds the field as it was,
 * and no other device has seen half of a title.
 */
import { outlineStore, whenNotesRead } from "#model/store/outlineStore.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { pageId } from "#shared/lib/pageId.ts"
import { currentAccount } from "../account/account.ts"
import { safeLocalStorage } from "../prefs/localValues.ts"
import {
  type LeftKind,
  type LeftText,
  leftKeys,
  leftPrefix,
  readLeftRecord,
  storeLeftTexts,
} from "./leftRecords.ts"

/** Named after the page, which holds a lock of that name for as long as it lives. */
const ownKey = leftPrefix + pageId

const readers = new Set<() => LeftText | null>()

const userId = (): string | undefined => currentAccount()?.user.id

const noteTexts = (): void => {
  const isHidden = document.visibilityState === "hidden"
  const texts = isHidden ? [...readers].flatMap(read => read() ?? []) : []
  storeLeftTexts(ownKey, userId(), texts)
}

/** `read` answers what has to be known to finish it, or null while there is nothing. */
export const keepWhileHidden = (read: () => LeftText | null): (() => void) => {
  readers.add(read)
  return () => void readers.delete(read)
}

type Finishers = Readonly<Record<LeftKind, (data: never) => unknown>>

const finishTexts = async (key: string, finishers: Finishers): Promise<void> => {
  const left = readLeftRecord(key)
  if (!left || (left.user ?? userId()) !== userId()) return
  let { texts } = left
  for (const text of texts) {
    try {
      await finishers[text.kind]?.(text.data as never)
    } catch (error) {
      // The disk is full, say. The next page tries again.
      console.error("left text", error)
      continue
    }
    texts = texts.filter(other => other !== text)
    storeLeftTexts(key, userId(), texts)
  }
}

/** Begins to keep texts, and finishes those of pages that have ended. For the start of a page. */
export const watchLeftTexts = async (finishers: Finishers): Promise<void> => {
  const { locks } = globalThis.navigator ?? {}
  // Without locks nobody knows whether the page that left a text is still there.
  if (!locks || !safeLocalStorage()) return
  void locks.request(ownKey, () => new Promise(() => {}))
  atPageEnd("leave", noteTexts, noteTexts)
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") noteTexts()
  })
  // By then a page that was closed only now has stored its own, too.
  await whenNotesRead()
  // Nothing would be written, and the next page has to find them.
  if (outlineStore.getState().saveState === "memory") return
  for (const key of leftKeys()) {
    await locks.request(key, { ifAvailable: true }, lock => lock && finishTexts(key, finishers))
  }
}
