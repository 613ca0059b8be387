/**
 * Browsers delete the files of a site when the disk gets full, when they are told to, and under an open
 * page, too. A new page gets everything from the server, and the words that this one has yet to save from
 * local storage.
 */
import { type Issue, makeIssue, toIssue } from "#model/errors/appError.ts"
import { translate } from "#model/i18n/translate.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"

const ownTable = "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'blocks'"

/** A full disk can still be read. What takes the place of deleted files is empty. */
const isCleared = async (): Promise<boolean> => {
  try {
    return (await syncDatabase.getOptional(ownTable)) === null
  } catch {
    return false
  }
}

const isSuspicious = (issue: Issue | string): boolean =>
  typeof issue === "string" ? /no such table/.test(issue) : issue.code === "errors.deviceFull"

/** Why something could not be written. */
export const explainFailedWrite = async (error: unknown): Promise<Issue | string> => {
  const issue = toIssue(error)
  if (!isSuspicious(issue) || !(await isCleared())) return issue
  showErrorToast(translate("errors.storageCleared"), {
    id: "storage-cleared",
    duration: Number.POSITIVE_INFINITY,
    action: { label: translate("loadable.reload"), run: () => location.reload() },
  })
  return makeIssue("errors.storageCleared")
}
