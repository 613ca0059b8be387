/** What the user is told of changes that the server refused, renamed or merged. */
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { addNotices, type NewNotice, type Notice, noticeStore, removeNotices } from "./notices.ts"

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
  status === "rejected" && ["too_large", "name_too_long", "server_error"].includes(reason ?? "")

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

const batchDelay = 2000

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
