/**
 * Circumstances for the report of a failed open: how often this device and this tab have opened the
 * application, how that ended last time, and which other tabs exist.
 */
import { isRecord } from "#shared/lib/isRecord.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { pageId } from "#shared/lib/pageId.ts"
import { pause } from "#shared/lib/pause.ts"
import { safeLocalStorage, safeSessionStorage, storedJson } from "../prefs/localValues.ts"
import { type OpenStageSnapshot, openStageSnapshot, openStagesDone } from "./openStages.ts"

type Count = number | "unknown"

interface OpenCounts {
  readonly tabOpens: Count
  readonly deviceOpens: Count
  readonly lastClosed: "clean" | "unclean" | "unknown"
}

interface OpenPeers {
  readonly otherTabs: Count
  /** How many other tabs have the database open. */
  readonly otherTabsOpen: Count
}

export interface OpenDiagnostics extends OpenStageSnapshot, OpenPeers, OpenCounts {
  readonly hidden: boolean
}

export const isPageHidden = (): boolean =>
  typeof document !== "undefined" && document.visibilityState === "hidden"

// Counting

const countKey = "plenk-os:open-count"
const sessionKey = "plenk-os:open-session"

let counts: OpenCounts = { tabOpens: "unknown", deviceOpens: "unknown", lastClosed: "unknown" }
let isCounted = false

/** "unknown" when the storage doesn't keep the number as it was written. */
const countUp = (storage: Storage | null): Count => {
  try {
    const next = (Number(storage!.getItem(countKey)) || 0) + 1
    storage!.setItem(countKey, String(next))
    return storage!.getItem(countKey) === String(next) ? next : "unknown"
  } catch {
    return "unknown"
  }
}

const lastSession = storedJson(sessionKey, value =>
  isRecord(value) && typeof value.id === "string" ? value : null,
)

const writeSession = (closed: boolean) => lastSession.write({ id: pageId, closed })

const writeOwnSession = (closed: boolean) => {
  if (lastSession.read()?.id === pageId) writeSession(closed)
}

export const openCounts = (): OpenCounts => counts

export const startOpenCounters = (): void => {
  if (isCounted) return
  isCounted = true
  const last = lastSession.read()
  counts = {
    tabOpens: countUp(safeSessionStorage()),
    deviceOpens: countUp(safeLocalStorage()),
    lastClosed: last ? (last.closed === true ? "clean" : "unclean") : "unknown",
  }
  writeSession(false)
  answerOpenPeers(openStagesDone)
  atPageEnd("leave", () => writeOwnSession(true))
  globalThis.addEventListener?.("pageshow", event => {
    if ((event as PageTransitionEvent).persisted) writeOwnSession(false)
  })
}

// Other tabs

const channelName = "plenk-os:open-peers"

/** Null where the browser has no such channels, or forbids them. */
const openChannel = (): BroadcastChannel | null => {
  try {
    return new BroadcastChannel(channelName)
  } catch {
    return null
  }
}

let isAnswering = false

/**
 * Answers other tabs that ask who is there. `isOpen` tells whether this page has the database open.
 */
const answerOpenPeers = (isOpen: () => boolean): void => {
  if (isAnswering) return
  isAnswering = true
  const channel = openChannel()
  channel?.addEventListener("message", ({ data }) => {
    if (!isRecord(data) || data.t !== "ping" || data.from === pageId) return
    channel.postMessage({ t: "pong", to: data.from, from: pageId, open: isOpen() })
  })
}

const nobodyKnows: OpenPeers = { otherTabs: "unknown", otherTabsOpen: "unknown" }

export const probeOpenPeers = async (waitMs = 300): Promise<OpenPeers> => {
  const channel = openChannel()
  if (!channel) return nobodyKnows
  const answers = new Map<unknown, boolean>()
  channel.addEventListener("message", ({ data }) => {
    if (!isRecord(data) || data.t !== "pong" || data.to !== pageId) return
    answers.set(data.from, data.open === true)
  })
  try {
    channel.postMessage({ t: "ping", from: pageId })
    await pause(waitMs)
  } catch {
    return nobodyKnows
  } finally {
    channel.close()
  }
  const open = [...answers.values()].filter(isOpen => isOpen)
  return { otherTabs: answers.size, otherTabsOpen: open.length }
}

export const openDiagnostics = async (): Promise<OpenDiagnostics> => {
  const now = { ...openStageSnapshot(), hidden: isPageHidden() }
  return { ...now, ...(await probeOpenPeers()), ...counts }
}
