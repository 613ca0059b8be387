/** Rules for what a report may contain. They don't depend on the reporting service. */

import { buildInfo } from "#shared/lib/buildInfo.ts"
import { clientKind } from "#shared/lib/platform.ts"

export const withoutQuery = (url: string): string => url.split("?", 1)[0]!

/** Removes the query from each of the named fields that is an address. */
export const withoutQueries = <Fields extends object>(
  fields: Fields,
  names: readonly string[],
): Fields =>
  Object.fromEntries(
    Object.entries(fields).map(([name, value]) => [
      name,
      names.includes(name) && typeof value === "string" ? withoutQuery(value) : value,
    ]),
  ) as Fields

/** The service describes a clicked element by its labels, which may contain titles of notes. */
export const withoutLabels = (description: string): string =>
  description.replace(/\[(?:aria-label|title|alt)=".*?"\]/gs, "")

export const cutText = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length)}…` : text

const cleanText = (key: string, value: string): string => {
  const text = withoutLabels(value)
  return /url|path|target/.test(key) ? withoutQuery(text) : text
}

/** Removes queries, which may contain searched words, and labels of elements. */
export const cleanAttributes = <Attributes extends Readonly<Record<string, unknown>>>(
  attributes: Attributes,
): Attributes =>
  Object.fromEntries(
    Object.entries(attributes).map(([key, value]) => [
      key,
      typeof value === "string" ? cleanText(key, value) : value,
    ]),
  ) as Attributes

// The sync client's log

const syncClientPrefix = "[PowerSync]"
const repeatAfterMs = 300_000

/**
 * Returns a filter for log lines. Without a connection the sync client repeats the same line every
 * few seconds; the filter only passes it once in a while.
 */
export const createLogFilter = (now: () => number = Date.now) => {
  const lastPassed = new Map<string, number>()
  return (message: string): boolean => {
    if (!message.startsWith(syncClientPrefix)) return true
    const key = message.slice(0, 120)
    if (now() - (lastPassed.get(key) ?? Number.NEGATIVE_INFINITY) < repeatAfterMs) return false
    lastPassed.set(key, now())
    return true
  }
}

const noise = [
  /"message":\s*"(?:network error|Failed to fetch|Load failed|NetworkError when attempting to fetch resource)\.?"/,
  /No data received on WebSocket in \d+ms/,
  /JWT has expired/,
  /"message":\s*"(?:client outdated|upload 426|auth\/powersync\/token 426)"/,
]

/** Whether the line is only about a lost connection, which the sync client logs as an error. */
export const isNetworkNoise = (message: string): boolean =>
  message.startsWith(syncClientPrefix) && noise.some(pattern => pattern.test(message))

// The browser and system of a report

/** The first match counts, since many browsers also name those that they are based on. */
const browsers: readonly (readonly [name: string, marker: RegExp])[] = [
  ["Electron", /\bElectron\/(\d+)/],
  ["WeChat", /MicroMessenger\/(\d+)/],
  ["Edge", /\b(?:Edg|Edge|EdgiOS|EdgA)\/(\d+)/],
  ["Opera", /\bOPR\/(\d+)/],
  ["Samsung Internet", /SamsungBrowser\/(\d+)/],
  ["Firefox", /\b(?:Firefox|FxiOS)\/(\d+)/],
  ["Chrome", /\b(?:Chrome|CriOS)\/(\d+)/],
  ["Safari", /\bVersion\/(\d+).*Safari\//],
]

const systems: readonly (readonly [name: string, marker: RegExp])[] = [
  ["iOS", /iPhone|iPod/],
  ["iPadOS", /iPad/],
  ["macOS", /Macintosh/],
  ["Windows", /Windows/],
  ["Android", /Android/],
  ["Chrome OS", /CrOS/],
  ["Linux", /Linux/],
]

export const browserAttributes = (
  userAgent: string,
  touchPoints: number,
): Readonly<Record<string, string>> => {
  const browser = browsers.find(([, marker]) => marker.test(userAgent))
  const system = systems.find(([, marker]) => marker.test(userAgent))?.[0] ?? "Other"
  const version = browser?.[1].exec(userAgent)?.[1]
  return {
    "browser.name": browser?.[0] ?? "Other",
    ...(version && { "browser.version": version }),
    // An iPad claims to be a Mac, but only the iPad has more than one touch point.
    "os.name": system === "macOS" && touchPoints > 1 ? "iPadOS" : system,
  }
}

const rootValue = (name: string): string =>
  document.documentElement.getAttribute(name)?.trim() ?? ""

export const reportTags = (): Readonly<Record<string, string>> => {
  const session = rootValue("data-morvi-app-session")
  const version = rootValue("data-morvi-app-version")
  return {
    platform: clientKind(),
    commit: buildInfo.commit,
    ...(session && { app_session: session }),
    ...(version && { app_version: version }),
  }
}

export const reportEnvironment = (ofBuild: string): string =>
  ofBuild ||
  rootValue("data-morvi-report-env") ||
  (buildInfo.production ? "production" : "development")
