/**
 * Browsers may delete the files of a site even while its page is open, when the disk is full or the
 * user clears the site's data. A new page then gets the notes from the server, and what was written
 * in this page from local storage.
 */
import { type Issue, makeIssue, toIssue } from "#model/errors/appError.ts"
import { translate } from "#model/i18n/translate.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { isDatabaseDeleted, syncDatabase } from "../sync/syncDatabase.ts"

const ownTable = "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'blocks'"

/** Deleted files may be replaced by empty ones. */
const hasLostTables = async (): Promise<boolean> => {
  try {
    return (await syncDatabase.getOptional(ownTable)) === null
  } catch {
    return false
  }
}

let isCleared = false

/**
 * Whether the browser has deleted the database. A message then offers to reload the page. Asks the
 * database itself only after a failure, since that takes longer.
 */
export const isStorageCleared = async ({ hasFailed = false } = {}): Promise<boolean> => {
  // Asked each time, as this also notes the deletion for the next page, and the note may be deleted.
  const isDeleted = await isDatabaseDeleted()
  isCleared ||= isDeleted || (hasFailed && (await hasLostTables()))
  if (!isCleared) return false
  showErrorToast(translate("errors.storageCleared"), {
    id: "storage-cleared",
    duration: Number.POSITIVE_INFINITY,
    action: { label: translate("loadable.reload"), run: () => location.reload() },
  })
  return true
}

/** The reason why a write failed. */
export const explainFailedWrite = async (error: unknown): Promise<Issue | string> =>
  (await isStorageCleared({ hasFailed: true }))
    ? makeIssue("errors.storageCleared")
    : toIssue(error)
