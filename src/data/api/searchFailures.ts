import { AppError } from "#model/errors/appError.ts"
import { translate } from "#model/i18n/translate.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { showServerBusy } from "./apiClient.ts"

const codes = ["errors.serverBusy", "errors.searchOffline", "errors.searchFailed"] as const

export type SearchFailure = (typeof codes)[number]

/** Why a search of the server failed; null for an error that says no such thing. */
export const searchFailureCode = (error: unknown): SearchFailure | null =>
  codes.find(code => error instanceof AppError && error.issue.code === code) ?? null

/** Tells the user, too. */
export const toastSearchFailure = (error: unknown): SearchFailure | null => {
  const code = searchFailureCode(error)
  if (code && !showServerBusy(error)) showToast(translate(code), { id: "search-failed" })
  return code
}
