/** Requests to the server about imports. */
import { apiRequest, refusalOf } from "#data/api/apiClient.ts"
import { AppError } from "#model/errors/appError.ts"
import type { MessageKey } from "#model/i18n/messages.ts"

const refusals: Readonly<Record<string, MessageKey>> = {
  import_running: "imports.errorRunning",
  too_large: "imports.errorTooLarge",
}

/** Sends a POST if there is a body, else a GET. */
export const importsRequest = async (
  path: string,
  body?: unknown,
): Promise<Readonly<Record<string, unknown>>> => {
  const init =
    body === undefined
      ? {}
      : {
          method: "POST",
          headers: { "content-type": "application/json" },
          body: JSON.stringify(body),
        }
  const answer = await apiRequest(`/api/imports${path}`, init, {
    offline: () => new AppError("imports.errorOffline"),
    busy: "pass",
  })
  if (answer.ok) return answer.body
  throw refusalOf(answer, refusals, "imports.errorUnavailable")
}

/** Imports that the user has confirmed on this page and that are still running. */
export const confirmedHere = new Set<string>()

/** `bringsBack`: notes that were deleted here come back. */
export const confirmImport = async (jobId: string, bringsBack = false): Promise<void> => {
  confirmedHere.add(jobId)
  await importsRequest(`/${jobId}/confirm`, { bringsBack })
}

export const continueImport = async (jobId: string): Promise<void> => {
  await importsRequest(`/${jobId}/continue`, {})
}

export const cancelImport = async (jobId: string): Promise<void> => {
  await importsRequest(`/${jobId}/cancel`, {})
}
