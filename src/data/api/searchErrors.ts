import { AppError } from "#model/errors/appError.ts"
import { translate } from "#model/i18n/translate.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { showServerBusy } from "./apiClient.ts"

const failures = ["errors.searchOffline", "errors.searchFailed"] as const

export type SearchError = "errors.serverBusy" | (typeof failures)[number]

/** Tells the user why a search of the server failed; null for an error that says no such thing. */
export const reportSearchError = (error: unknown): SearchError | null => {
  if (showServerBusy(error)) return "errors.serverBusy"
  const failure = failures.find(code => error instanceof AppError && error.issue.code === code)
  if (!failure) return null
  showToast(translate(failure), { id: "search-failed" })
  return failure
}
