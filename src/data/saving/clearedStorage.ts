/**
 * Browsers may delete the files of a site even while its page is open, when the disk is full or the
 * user clears the site's data. A new page then gets the notes from the server, and the unsaved
 * edits of this page from local storage.
 */
import { type Issue, makeIssue, toIssue } from "#model/errors/appError.ts"
import { translate } from "#model/i18n/translate.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { DeletedDatabaseError, syncDatabase } from "../sync/syncDatabase.ts"

const ownTable = "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'blocks'"

/**
 * Whether the database has lost its tables. On a full disk they can still be read, but deleted
 * files are replaced by empty ones.
 */
const isCleared = async (): Promise<boolean> => {
  try {
    return (await syncDatabase.getOptional(ownTable)) === null
  } catch {
    return false
  }
}

const isSuspicious = (issue: Issue | string): boolean =>
  typeof issue === "string" ? /no such table/.test(issue) : issue.code === "errors.deviceFull"

/**
 * The reason why a write failed. If the browser has deleted the database, a message also offers to
 * reload the page.
 */
export const explainFailedWrite = async (error: unknown): Promise<Issue | string> => {
  const issue = toIssue(error)
  const isGone =
    error instanceof DeletedDatabaseError || (isSuspicious(issue) && (await isCleared()))
  if (!isGone) return issue
  showErrorToast(translate("errors.storageCleared"), {
    id: "storage-cleared",
    duration: Number.POSITIVE_INFINITY,
    action: { label: translate("loadable.reload"), run: () => location.reload() },
  })
  return makeIssue("errors.storageCleared")
}
