import { dayMs } from "#model/dates/dayMath.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { type MessageParams, translate } from "#model/i18n/translate.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { announce } from "#shared/lib/announce.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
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

/** What the server did with one uploaded row operation. */
export interface UploadResult {
  readonly id: string | null
  readonly table: string | null
  readonly status: "applied" | "unchanged" | "conflict" | "redirected" | "rejected"
  readonly reason?: string
  /** The object that the row's object was merged into. */
  readonly redirectTo?: string
  /** Whether the edit has brought the object back from the trash. */
  readonly restored?: boolean
  /** The title that the server gave the object, because the wanted one was taken. */
  readonly renamedTo?: string
  /** The note that the row belongs to; added by the device. */
  readonly objectId?: string
}

const maxAge = 30 * dayMs
const maxCount = 100
const batchDelay = 2000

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

interface UploadNotice extends Omit<NewNotice, "at"> {
  /** The rows that the notice counts. */
  readonly rows?: readonly string[]
}

interface UploadFeedback {
  readonly errors: readonly MessageKey[]
  readonly notices: readonly UploadNotice[]
}

const forObject = (objectId: string | null | undefined) => (objectId ? { objectId } : {})

/** The last result of each row: a line that was typed offline is uploaded many times. */
const distinctRows = (results: readonly UploadResult[]): readonly UploadResult[] => [
  ...new Map(results.map(result => [result.id ?? result, result])).values(),
]

/** One notice for all results of a kind. If they are all of one note, the notice leads there. */
const groupNotice = (code: MessageKey, results: readonly UploadResult[]): UploadNotice[] => {
  const group = distinctRows(results)
  if (!group.length) return []
  const objects = new Set(group.map(({ objectId }) => objectId))
  const [objectId] = objects
  const rows = group.flatMap(({ id }) => id ?? [])
  const note = objects.size === 1 ? forObject(objectId) : {}
  return [{ code, params: { count: group.length }, ...note, rows }]
}

/** Whether the server would refuse the row again and again, so that only its text can be kept. */
export const cannotBeKept = ({ status, reason }: UploadResult): boolean =>
  status === "rejected" && (reason === "too_large" || reason === "server_error")

export const deriveUploadFeedback = (results: readonly UploadResult[]): UploadFeedback => {
  const rejectedFor = (reason: string) =>
    results.filter(result => result.status === "rejected" && result.reason === reason)
  return {
    errors: [
      ...(rejectedFor("atomic").length ? (["cloud.atomicRejected"] as const) : []),
      ...(rejectedFor("name_conflict").length ? (["cloud.nameConflict"] as const) : []),
    ],
    notices: [
      ...groupNotice(
        "notices.conflict",
        results.filter(({ status }) => status === "conflict"),
      ),
      ...[
        ...new Set(
          results.flatMap(({ status, redirectTo }) =>
            status === "redirected" ? [redirectTo] : [],
          ),
        ),
      ].map(target => ({ code: "cloud.redirected" as const, ...forObject(target) })),
      ...groupNotice(
        "notices.restored",
        results.filter(({ restored }) => restored),
      ),
      ...distinctRows(results).flatMap(({ id, renamedTo }) =>
        renamedTo
          ? [{ code: "cloud.renamed" as const, params: { v0: renamedTo }, ...forObject(id) }]
          : [],
      ),
      ...groupNotice("notices.editedElsewhere", rejectedFor("edited_elsewhere")),
      ...groupNotice("notices.refused", results.filter(cannotBeKept)),
    ],
  }
}

let batch: UploadResult[] = []
let armed = false

/** The rows that notices of this page have counted, by code and note. */
const counted = new Map<string, ReadonlySet<string>>()

/**
 * A long upload reports the same note again and again. While the notice is unread, it is extended.
 */
const withEarlierRows = ({ rows, ...notice }: UploadNotice, isUnread: boolean) => {
  if (!rows) return notice
  const key = `${notice.code} ${notice.objectId}`
  const all = new Set([...((isUnread && counted.get(key)) || []), ...rows])
  counted.set(key, all)
  return { ...notice, params: { count: Math.max(all.size, Number(notice.params?.count)) } }
}

export const flushUploadResults = (): void => {
  const { errors, notices } = deriveUploadFeedback(batch)
  batch = []
  armed = false
  for (const error of errors) showErrorToast(translate(error))
  const at = Date.now()
  const isSame = (notice: UploadNotice) => (earlier: Notice) =>
    !earlier.read && earlier.code === notice.code && earlier.objectId === notice.objectId
  const { items } = noticeStore.getState()
  const added = notices.map(notice => withEarlierRows(notice, items.some(isSame(notice))))
  removeNotices(earlier => notices.some(notice => isSame(notice)(earlier)))
  addNotices(added.map(notice => ({ ...notice, at })))
}

const quietStatuses = new Set<UploadResult["status"]>(["applied", "unchanged"])

/**
 * Shows notices for rows that the server treated in a special way, after collecting them for a
 * short while.
 */
export const queueUploadResults = (results: readonly UploadResult[]): void => {
  const telling = results.filter(
    ({ status, restored, renamedTo }) => !quietStatuses.has(status) || restored || renamedTo,
  )
  if (!telling.length) return
  batch.push(...telling)
  if (armed) return
  armed = true
  setTimeout(flushUploadResults, batchDelay)
}
