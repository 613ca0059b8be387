import { showErrorToast } from "#shared/lib/toasts.ts"
import { toIssue } from "./appError.ts"
import { issueText } from "./issueText.ts"

/** Tells the user what went wrong. */
export const toastFailure = (error: unknown): void => {
  showErrorToast(issueText(toIssue(error)))
}
