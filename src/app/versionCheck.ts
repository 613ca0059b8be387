/** Looks for a newer build while the page is open, and offers to load it. */
import {
  clientBuild,
  isClientOutdated,
  isNewerBuild,
  parseBuildNumber,
  parseVersionRecord,
} from "#data/api/clientVersion.ts"
import { probeOpenPeers } from "#data/open/openPeers.ts"
import { storedText } from "#data/prefs/localValues.ts"
import { translate } from "#model/i18n/translate.ts"
import { pause } from "#shared/lib/pause.ts"
import { inAnyShell } from "#shared/lib/platform.ts"
import { updateServiceWorkerNow } from "#shared/lib/pwa/registration.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { reloadAfterSave } from "./session/saveBeforeLeaving.ts"

const shortestPauseMs = 60_000
const checkEveryMs = 600_000

interface VersionCheckerOptions {
  /** The number of the running build. */
  readonly own: number
  readonly fetchLatest: () => Promise<unknown>
  /** The last build that the user has turned down. */
  readonly dismissed: () => number | null
  readonly blocked: () => boolean
  readonly offer: (build: number) => void
  readonly now?: () => number
}

export const createVersionChecker = ({
  own,
  fetchLatest,
  dismissed,
  blocked,
  offer,
  now = Date.now,
}: VersionCheckerOptions) => {
  let lastStart = Number.NEGATIVE_INFINITY
  let lastOffered: number | null = null
  let running: Promise<void> | null = null

  const look = async () => {
    const record = parseVersionRecord(await fetchLatest().catch(() => null))
    if (!record || blocked() || record.build === lastOffered) return
    if (!isNewerBuild(record, own, dismissed())) return
    lastOffered = record.build
    offer(record.build)
  }

  return {
    /** Looks at most once a minute, unless `force` is set. */
    check: (force = false): Promise<void> => {
      if (running) return running
      if (!force && now() - lastStart < shortestPauseMs) return Promise.resolve()
      lastStart = now()
      running = look().finally(() => {
        running = null
      })
      return running
    },
  }
}

const fetchLatest = async (): Promise<unknown> => {
  const response = await fetch(`/app/version.json?t=${Date.now()}`, { cache: "no-store" })
  return response.ok ? response.json() : null
}

const answerMs = 5000

/** Whether our server answers, and not a network that wants the user to sign in. */
export const isServerThere = (): Promise<boolean> =>
  Promise.race([
    fetchLatest().then(
      record => parseVersionRecord(record) !== null,
      () => false,
    ),
    pause(answerMs).then(() => false),
  ])

const dismissedBuild = storedText("plenk-os:dismissed-build")

const reloadForNewVersion = async (): Promise<void> => {
  await updateServiceWorkerNow()
  await reloadAfterSave()
}

const offerNewVersion = (build: number): void => {
  showToast(translate("clientVersion.newVersion"), {
    id: "client-new-version",
    duration: Number.POSITIVE_INFINITY,
    position: "bottom-right",
    closeButton: true,
    onDismiss: () => dismissedBuild.write(String(build)),
    action: {
      label: translate("clientVersion.reload"),
      run: () => void reloadForNewVersion(),
      keepOpen: true,
    },
  })
}

/** After this time the page has loaded everything that it needs at once. */
const settledMs = 30_000

/**
 * A new service worker waits until all pages of the old build are closed. Firefox forgets it when
 * the browser is closed first, and then keeps the files of all builds. So if this is the only page
 * and it has the newest build, it activates the worker.
 */
const activateNewestWorker = async (): Promise<void> => {
  const newest = parseVersionRecord(await fetchLatest().catch(() => null))
  if (newest?.build !== clientBuild || (await probeOpenPeers()).otherTabs !== 0) return
  await updateServiceWorkerNow()
}

let started = false

/** Native shells update themselves. */
export const startVersionCheck = (): void => {
  if (started || inAnyShell()) return
  started = true
  const checker = createVersionChecker({
    own: clientBuild,
    fetchLatest,
    dismissed: () => parseBuildNumber(dismissedBuild.read()),
    blocked: isClientOutdated,
    offer: offerNewVersion,
  })
  const checkWhenVisible = (force: boolean) => {
    if (document.visibilityState === "visible") void checker.check(force)
  }
  document.addEventListener("visibilitychange", () => checkWhenVisible(false))
  setInterval(checkWhenVisible, checkEveryMs, true)
  setTimeout(activateNewestWorker, settledMs)
}
