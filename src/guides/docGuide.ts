/** Guides in the form of a note, which the server writes and sends like any other note. */
import { navigateToObject } from "#core/navigation/routes/router.ts"
import { apiRequest } from "#data/api/apiClient.ts"
import { toggleFavoriteObject } from "#data/objects/favorites.ts"
import { AppError } from "#model/errors/appError.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { showToast } from "#shared/lib/toasts.ts"

// Whether the user is writing, in which case guides don't interrupt

let lastTypedAt = Number.NEGATIVE_INFINITY

export const watchTyping = (): void => {
  const remember = () => {
    lastTypedAt = Date.now()
  }
  addEventListener("beforeinput", remember, true)
}

export const hasTypedSince = (time: number): boolean => lastTypedAt >= time

/** After this time the user is told that the note is still being prepared. */
const patienceMs = 15_000
const longestWaitMs = 300_000

interface PreparedNote {
  readonly objectId: string
  /** Whether the note is new. */
  readonly created: boolean
}

const requestGuideStart = async (guideId: string): Promise<PreparedNote> => {
  const { ok, status, body } = await apiRequest(
    `/api/guides/${encodeURIComponent(guideId)}/start`,
    { method: "POST", credentials: "same-origin" },
    { offline: () => new AppError("errors.needOnline") },
  )
  const { objectId, created, error } = body
  if (ok && typeof objectId === "string" && objectId) return { objectId, created: created === true }
  const reason = typeof error === "string" && error ? error : `http_${status}`
  throw new AppError("guides.startFailed", { v0: reason })
}

/** Waits for the object. False if it doesn't arrive in time. */
const waitForLiveObject = (objectId: string, limitMs: number): Promise<boolean> => {
  const isThere = ({ objects } = outlineStore.getState()) => {
    const object = objects.get(objectId)
    return object !== undefined && isLive(object)
  }
  if (isThere()) return Promise.resolve(true)
  return new Promise(resolve => {
    const end = (found: boolean) => {
      stop()
      clearTimeout(timer)
      resolve(found)
    }
    const stop = outlineStore.subscribe(state => isThere(state) && end(true))
    const timer = setTimeout(() => end(false), limitMs)
  })
}

const addToFavorites = async (objectId: string): Promise<void> => {
  try {
    if (!outlineStore.getState().favorites.includes(objectId)) await toggleFavoriteObject(objectId)
  } catch (error) {
    console.error("[guides] favorite", error)
  }
}

const noteToast = "guide-note"

const tellReady = (objectId: string): unknown =>
  showToast(translate("guides.ready"), {
    id: noteToast,
    kind: "success",
    action: { label: translate("guides.open"), run: () => navigateToObject(objectId) },
  })

/** False if the request for the note failed, about which the user was told. */
export const startDocGuide = async (guideId: string): Promise<boolean> => {
  const askedAt = Date.now()
  let note: PreparedNote
  try {
    note = await requestGuideStart(guideId)
  } catch (error) {
    toastFailure(error)
    return false
  }
  const { objectId, created } = note
  if (created) await addToFavorites(objectId)
  if (await waitForLiveObject(objectId, patienceMs)) {
    // On a slow connection the user may have gone on writing, and must not be taken to another
    // page.
    if (hasTypedSince(askedAt)) tellReady(objectId)
    else navigateToObject(objectId)
    return true
  }
  showToast(translate("guides.preparing"), { id: noteToast })
  if (await waitForLiveObject(objectId, longestWaitMs)) tellReady(objectId)
  return true
}
