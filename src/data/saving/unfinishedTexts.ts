/**
 * Records the unfinished text of fields while their page is hidden, since phones end hidden pages
 * without any event. The next page then finishes the text as leaving the field would have done. The text
 * isn't synced before, so that no other device sees half a title.
 */
import { outlineStore, whenNotesRead } from "#model/store/outlineStore.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { pageId } from "#shared/lib/pageId.ts"
import { currentAccount } from "../account/account.ts"
import { safeLocalStorage } from "../prefs/localValues.ts"
import {
  readTextRecord,
  storeTextRecord,
  textRecordKeys,
  textRecordPrefix,
  type UnfinishedKind,
  type UnfinishedText,
} from "./textRecords.ts"

/** As long as the page lives, it holds a lock with this name. */
const ownKey = textRecordPrefix + pageId

type Reader = () => UnfinishedText | readonly UnfinishedText[] | null

const readers = new Set<Reader>()
let isWatching = false

const userId = (): string | undefined => currentAccount()?.user.id

/**
 * Also called when a text was saved, since that can happen while the page is hidden, and the next
 * page would save it once more.
 */
export const recordTexts = (): void => {
  if (!isWatching) return
  const isHidden = document.visibilityState === "hidden"
  const texts = isHidden ? [...readers].flatMap(read => read() ?? []) : []
  storeTextRecord(ownKey, userId(), texts)
}

/**
 * `read` returns the data that the next page needs to finish the text, or null if there is no text.
 */
export const keepWhileHidden = (read: Reader): (() => void) => {
  readers.add(read)
  return () => {
    readers.delete(read)
    recordTexts()
  }
}

type Finishers = Readonly<Record<UnfinishedKind, (data: never) => unknown>>

const finishTexts = async (key: string, finishers: Finishers): Promise<void> => {
  const record = readTextRecord(key)
  if (!record || (record.user ?? userId()) !== userId()) return
  let { texts } = record
  for (const text of texts) {
    try {
      await finishers[text.kind]?.(text.data as never)
    } catch (error) {
      // The disk may be full. The next page tries again.
      console.error("unfinished text", error)
      continue
    }
    texts = texts.filter(other => other !== text)
    storeTextRecord(key, userId(), texts)
  }
}

/**
 * Called at the start of a page. Begins to record its texts, and finishes those of pages that have
 * ended.
 */
export const watchUnfinishedTexts = async (finishers: Finishers): Promise<void> => {
  const { locks } = globalThis.navigator ?? {}
  // Without locks a page can't know whether the page of a text has ended.
  if (!locks || !safeLocalStorage()) return
  void locks.request(ownKey, () => new Promise(() => {}))
  isWatching = true
  atPageEnd("leave", recordTexts, recordTexts)
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") recordTexts()
  })
  // By then a page that was closed a moment ago has recorded its texts.
  await whenNotesRead()
  // This page can't save the texts, so they stay for the next one.
  if (outlineStore.getState().saveState === "memory") return
  for (const key of textRecordKeys()) {
    await locks.request(key, { ifAvailable: true }, lock => lock && finishTexts(key, finishers))
  }
}
