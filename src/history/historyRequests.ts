/** Requests about earlier versions of a note, which aren't stored on the device. */
import { type ApiAnswer, apiRequest, refusalOf } from "#data/api/apiClient.ts"
import { sendEdits } from "#data/saving/saveNow.ts"
import type { HistoryPoint } from "#exchange/historyPoint.ts"
import { historyRetentionDays } from "#exchange/serverTerms.ts"
import { AppError } from "#model/errors/appError.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { setEditing } from "#model/store/outlineStore.ts"
import { textOf } from "#shared/lib/textOf.ts"
import {
  type HistoryConflict,
  type HistorySnapshot,
  readConflicts,
  readHistoryPoints,
  readHistorySnapshot,
} from "./historySnapshot.ts"

const refusals: Readonly<Record<string, MessageKey>> = {
  in_trash: "history.errorInTrash",
  restore_rejected: "history.errorRejected",
  not_found: "history.errorNotFound",
}

const failureOf = (answer: ApiAnswer): AppError => {
  const { error, days } = answer.body
  return error === "too_old"
    ? new AppError("history.errorTooOld", { v0: days ?? historyRetentionDays })
    : refusalOf(answer, refusals, "history.errorUnavailable")
}

/**
 * The limit for reading. If the connection is broken without the browser knowing, it would wait for
 * minutes.
 */
const longestReadMs = 20_000

const objectsApi = async (path: string, init: RequestInit = {}): Promise<ApiAnswer["body"]> => {
  const headers = init.body ? { headers: { "content-type": "application/json" } } : {}
  const answer = await apiRequest(
    `/api/objects/${path}`,
    { credentials: "same-origin", ...headers, ...init },
    {
      offline: () => new AppError("history.errorOffline"),
      ...(!init.method && { timeoutMs: longestReadMs }),
    },
  )
  if (!answer.ok) throw failureOf(answer)
  return answer.body
}

/** Newest first; the first point is the present. */
export const loadHistoryPoints = async (objectId: string): Promise<readonly HistoryPoint[]> => {
  await sendEdits(2000).catch(() => {})
  return readHistoryPoints(await objectsApi(`${objectId}/history`))
}

export const loadHistorySnapshot = async (objectId: string, at: string): Promise<HistorySnapshot> =>
  readHistorySnapshot(await objectsApi(`${objectId}/history/snapshot?at=${encodeURIComponent(at)}`))

/** Sends all edits before the server changes the note, or they would overwrite that change. */
const sendBeforeChange = async (): Promise<void> => {
  if (!(await sendEdits(10_000))) throw new AppError("history.errorUnsent")
  // A text with the caret wouldn't take over the change.
  setEditing(null)
}

/** The server has changed the note. All devices get that like any other change. */
export interface VersionChange {
  /** The times of the note's versions before and after the change. */
  readonly before: string
  readonly after: string
  /** The old title is taken, so the present one stays. */
  readonly titleKept: boolean
}

const changeNote = async (path: string, body: object): Promise<VersionChange> => {
  await sendBeforeChange()
  const answer = await objectsApi(path, { method: "POST", body: JSON.stringify(body) })
  const [before, after] = [answer.before, answer.after].map(textOf) as [string, string]
  return { before, after, titleKept: answer.titleKept === true }
}

export const restoreHistoryPoint = (objectId: string, at: string): Promise<VersionChange> =>
  changeNote(`${objectId}/history/restore`, { at })

export const loadConflicts = async (objectId: string): Promise<readonly HistoryConflict[]> =>
  readConflicts(await objectsApi(`${objectId}/conflicts`))

const conflictPath = (objectId: string, { target, id }: HistoryConflict) =>
  `${objectId}/conflicts/${target}/${id}`

export const keepConflictVersion = (
  objectId: string,
  conflict: HistoryConflict,
): Promise<VersionChange> => changeNote(`${conflictPath(objectId, conflict)}/use`, {})

export const dropConflictVersion = async (
  objectId: string,
  conflict: HistoryConflict,
): Promise<void> => {
  await objectsApi(conflictPath(objectId, conflict), { method: "DELETE" })
}
