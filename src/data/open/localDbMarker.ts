import { translate } from "#model/i18n/translate.ts"
import { onceState } from "#model/store/stateStore.ts"
import { hashText } from "#shared/lib/hashText.ts"
import { inAnyShell } from "#shared/lib/platform.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { storedText, writeCookie } from "../prefs/localValues.ts"
import { firstSyncStore } from "../sync/firstSync.ts"

/**
 * Browsers delete databases when space is short. A mark outside of the database outlives that, and
 * tells a device that was emptied in this way from a new one.
 */
const storedMark = storedText("plenk-os:local-db")
const cookieName = "plenk-os-local-db"

/** Enough to recognise a known user, too little to find out who it is. */
export const userMarkerHash = (userId: string): string => hashText(userId).toString(36)

const readCookie = () => {
  const entry = document.cookie.split(/;\s*/).find(text => text.startsWith(`${cookieName}=`))
  return entry?.slice(cookieName.length + 1) ?? null
}

const onceFirstSyncEnded = (work: () => void) =>
  onceState(firstSyncStore, ({ endedAt }) => endedAt !== null, work)

const tellCleared = () => {
  const description = [translate("offline.localDbClearedBody")]
  if (!inAnyShell()) description.push(translate("offline.localDbClearedTipWeb"))
  showToast(translate("offline.localDbClearedTitle"), {
    id: "local-db-cleared",
    description: description.join(" "),
    duration: Number.POSITIVE_INFINITY,
    closeButton: true,
  })
}

/** `meta` is what the database said about itself when it was opened. */
export const checkLocalDbMarker = (meta: ReadonlyMap<string, string>, userId: string): void => {
  if (typeof document === "undefined" || !userId) return
  const mark = userMarkerHash(userId)
  let cookie: string | null = null
  try {
    cookie = readCookie()
  } catch {}
  writeCookie(cookieName, mark, "/app/")
  const cleared = meta.size === 0 && (storedMark.read() === mark || cookie === mark)
  storedMark.write(mark)
  if (!cleared) return
  reporter.breadcrumb("local-db", "cleared by browser")
  reporter.reportError(new Error("local database was cleared by the browser"), {
    stage: "local-db-cleared",
  })
  onceFirstSyncEnded(tellCleared)
}
