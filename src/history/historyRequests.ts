/** Requests about earlier versions of a note, which aren't stored on the device. */
import { type ApiAnswer, apiRequest, refusalOf } from "#data/api/apiClient.ts"
import { sendEdits } from "#data/saving/saveNow.ts"
import type { HistoryPoint } from "#exchange/historyPoint.ts"
import { historyRetentionDays } from "#exchange/serverTerms.ts"
import { AppError } from "#model/errors/appError.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { setEditing } from "#model/store/outlineStore.ts"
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

/**
 * Restores the note on the server; all devices get it like any other change. `titleKept`: the old
 * title is taken, so the present one stays.
 */
export const restoreHistoryPoint = async (
  objectId: string,
  at: string,
): Promise<{ readonly titleKept: boolean }> => {
  await sendBeforeChange()
  const body = JSON.stringify({ at })
  const answer = await objectsApi(`${objectId}/history/restore`, { method: "POST", body })
  return { titleKept: answer.titleKept === true }
}

export const loadConflicts = async (objectId: string): Promise<readonly HistoryConflict[]> =>
  readConflicts(await objectsApi(`${objectId}/conflicts`))

const conflictPath = (objectId: string, { target, id }: HistoryConflict) =>
  `${objectId}/conflicts/${target}/${id}`

export const keepConflictVersion = async (
  objectId: string,
  conflict: HistoryConflict,
): Promise<void> => {
  await sendBeforeChange()
  await objectsApi(`${conflictPath(objectId, conflict)}/use`, { method: "POST", body: "{}" })
}

export const dropConflictVersion = async (
  objectId: string,
  conflict: HistoryConflict,
): Promise<void> => {
  await objectsApi(conflictPath(objectId, conflict), { method: "DELETE" })
}
