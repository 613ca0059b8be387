/** Messages that wait in a list until the user reads them. */
import { dayMs } from "#model/dates/dayMath.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { type MessageParams, translate } from "#model/i18n/translate.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { announce } from "#shared/lib/announce.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { onNotesLeave } from "../account/accountSwitch.ts"
import { onStoredElsewhere, storedJson } from "../prefs/localValues.ts"

/** A message about a change that the user should know of. Old ones are removed. */
export interface Notice {
  readonly id: string
  /** A translation key. Stored notices may have one that no longer exists. */
  readonly code: string
  readonly params: MessageParams
  /** The note that the message is about. */
  readonly objectId?: string
  /** In epoch milliseconds. */
  readonly at: number
  readonly read: boolean
  readonly importKey?: string
  readonly exportId?: string
}

export type NewNotice = Omit<Notice, "id" | "read" | "params" | "code"> & {
  readonly code: MessageKey
  readonly params?: MessageParams
}

const maxAge = 30 * dayMs
const maxCount = 100

const keepRecent = (items: readonly Notice[]) =>
  items.filter(({ at }) => Date.now() - at <= maxAge).slice(0, maxCount)

const storageKey = "plenk-os:notices"

const stored = storedJson(storageKey, (value): readonly Notice[] => {
  const entries = Array.isArray(value) ? value : []
  const valid = entries.filter(
    entry =>
      isRecord(entry) &&
      typeof entry.id === "string" &&
      typeof entry.code === "string" &&
      typeof entry.at === "number",
  )
  return keepRecent(
    valid.map(notice => ({
      ...notice,
      params: isRecord(notice.params) ? notice.params : {},
      read: notice.read === true,
    })),
  )
})

/** Newest first. */
export const noticeStore = createStateStore<{ readonly items: readonly Notice[] }>({
  items: stored.read(),
})

// Notices of other tabs are read at once, or the next write would delete them.
onStoredElsewhere(storageKey, () => noticeStore.setState({ items: stored.read() }))

const setNotices = (items: readonly Notice[]) => {
  noticeStore.setState({ items })
  stored.write(items)
}

export const addNotices = (added: readonly NewNotice[]): void => {
  if (!added.length) return
  const notices = added.map(
    (notice): Notice => ({ params: {}, ...notice, id: crypto.randomUUID(), read: false }),
  )
  setNotices(keepRecent([...notices, ...noticeStore.getState().items]))
  announce(added.map(({ code, params }) => translate(code, params)).join(" "))
}

export const removeNotices = (test: (notice: Notice) => boolean): void => {
  const { items } = noticeStore.getState()
  if (items.some(test)) setNotices(items.filter(notice => !test(notice)))
}

export const markNoticesRead = (): void => {
  const { items } = noticeStore.getState()
  if (items.some(({ read }) => !read)) setNotices(items.map(notice => ({ ...notice, read: true })))
}

onNotesLeave(() => removeNotices(() => true))
