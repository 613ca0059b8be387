/*
 * Puts an issue, a plain string or nothing into words, and toasts a caught error once toIssue has
 * brought it to one of these forms.
 */
import { showErrorToast } from "#shared/lib/toasts.ts"
import type { Language } from "../i18n/languages.ts"
import { currentLanguage, translateAny } from "../i18n/translate.ts"
import { type Issue, isIssue, toIssue } from "./appError.ts"

/** Parameters that are issues are put into words first, in the same language. */
export const issueText = (
  issue: Issue | string | null | undefined,
  language: Language = currentLanguage(),
): string => {
  if (!issue) return ""
  // A string is final text, such as the message of an ordinary Error, so the language has no
  // effect on it.
  if (typeof issue === "string") return issue
  const params = Object.fromEntries(
    Object.entries(issue.params ?? {}).map(([name, value]) => [
      name,
      isIssue(value) ? issueText(value, language) : value,
    ]),
  )
  return translateAny(issue.code, params, language)
}

export const toastFailure = (error: unknown): void => {
  showErrorToast(issueText(toIssue(error)))
}
