/** Nothing may reload or close the page while something typed is not on the device. */
import { type SaveResult, saveNow } from "#data/saving/saveNow.ts"
import { translate } from "#model/i18n/translate.ts"
import { navigationTimeoutMs } from "#shared/lib/pwa/requestRules.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"

let editorPageLive = false

/** Set while the page may hold edits: from the opening on, unless it fails. */
export const setEditorPageLive = (live: boolean): void => {
  editorPageLive = live
}

export const isEditorPageLive = (): boolean => editorPageLive

export const saveForClose = async (): Promise<SaveResult> =>
  editorPageLive ? saveNow() : { saved: true, pendingUploads: 0 }

/** Runs the action, which usually reloads the page, only after a save; answers whether it did. */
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
 * A service worker that a newer one replaces while it answers leaves the browser waiting for ever. The
 * page is still here then, and asks the newer one.
 */
const workerLimitMs = navigationTimeoutMs + 1000

export const reloadPage = (): void => {
  location.reload()
  if (navigator.serviceWorker?.controller) setTimeout(() => location.reload(), workerLimitMs)
}

/** Whoever signs in next may be somebody else, who has no such note and shall not see what was looked for. */
export const reloadForNext = (): void => {
  history.replaceState(null, "", location.pathname + location.search)
  reloadPage()
}

/** For a part of the application that only a reload can bring. */
export const reloadAfterSave = async (): Promise<void> => {
  const left = await saveThen(saveForClose, reloadPage)
  if (!left) showErrorToast(translate("clientVersion.saveFailed"))
}

/** The page meets the sign-in card as it starts again. */
export const reloginAfterSave = async (): Promise<void> => {
  const left = await saveThen(saveForClose, reloadPage)
  if (!left) showErrorToast(translate("sessionGuard.reloginSaveFailed"))
}
