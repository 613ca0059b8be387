/** Saves everything before the page is reloaded or closed. */
import { type SaveResult, saveNow } from "#data/saving/saveNow.ts"
import { translate } from "#model/i18n/translate.ts"
import { navigationTimeoutMs } from "#shared/lib/pwa/requestRules.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"

let editorPageLive = false

/**
 * Set to true while the page may contain edits, which is from the start until opening the notes
 * fails.
 */
export const setEditorPageLive = (live: boolean): void => {
  editorPageLive = live
}

export const isEditorPageLive = (): boolean => editorPageLive

export const saveForClose = async (): Promise<SaveResult> =>
  editorPageLive ? saveNow() : { saved: true, pendingUploads: 0 }

/**
 * Saves, and then runs the action, which usually reloads the page. False if saving failed and the
 * action didn't run.
 */
export const saveThen = async (
  save: () => Promise<SaveResult>,
  action: () => void,
): Promise<boolean> => {
  try {
    if (!(await save()).saved) return false
  } catch (error) {
    console.error("[save] before leaving", error)
    return false
  }
  action()
  return true
}

/**
 * If the service worker is replaced while it answers a reload, the browser waits for ever. After
 * this time the page asks the new one.
 */
const workerLimitMs = navigationTimeoutMs + 1000

export const reloadPage = (): void => {
  location.reload()
  if (navigator.serviceWorker?.controller) setTimeout(() => location.reload(), workerLimitMs)
}

/**
 * Reloads without the present address, since the next user may be another person, who can't open
 * that note and shouldn't see its address.
 */
export const reloadForNext = (): void => {
  history.replaceState(null, "", location.pathname + location.search)
  reloadPage()
}

/** Reloads the page for a part of the application that can't be loaded otherwise. */
export const reloadAfterSave = async (): Promise<void> => {
  const isSaved = await saveThen(saveForClose, reloadPage)
  if (!isSaved) showErrorToast(translate("clientVersion.saveFailed"))
}

/** After the reload the page shows the sign-in card. */
export const reloginAfterSave = async (): Promise<void> => {
  const isSaved = await saveThen(saveForClose, reloadPage)
  if (!isSaved) showErrorToast(translate("sessionGuard.reloginSaveFailed"))
}
