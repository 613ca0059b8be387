import { themeKeys } from "#shared/lib/theme/themes.ts"
import { storedText } from "./localValues.ts"
import { definePref, type PrefCodec, type PrefDefinition } from "./preference.ts"

interface AccountPrefPlace {
  /** Of this device's copy in local storage. */
  readonly key: string
  /** Whether a change made on another device shows at once, or only at the next read. */
  readonly followRemote: boolean
}

/**
 * The preferences that belong to the user and not to the device, by the name of their row among the
 * account's settings. All of them sync. A new one is a line here, and `accountPref` with its name
 * where it is used.
 */
const places = {
  colorTheme: { key: themeKeys.theme, followRemote: true },
  contrast: { key: themeKeys.contrast, followRemote: true },
  matrixRain: { key: "plenk-os:matrix-rain", followRemote: true },
  matrixIntro: { key: "plenk-os:matrix-intro", followRemote: true },
  language: { key: "plenk-os:language", followRemote: true },
  timeZone: { key: "plenk-os:time-zone", followRemote: true },
  deviceTimeZone: { key: "plenk-os:device-time-zone", followRemote: false },
  editor: { key: "plenk-os:editor", followRemote: true },
  highlightColor: { key: "plenk-os:highlight-color", followRemote: false },
  recentEmoji: { key: "plenk-os:recentEmoji", followRemote: false },
  recentTags: { key: "plenk-os:recent-tags", followRemote: true },
  conversionClass: { key: "plenk-os:conversion-class", followRemote: false },
  dayTasksLateRange: { key: "plenk-os:day-tasks-late-range", followRemote: true },
  backlinksView: { key: "plenk-os:backlinks-view", followRemote: false },
  tagWall: { key: "plenk-os:tag-wall", followRemote: true },
  treeForm: { key: "plenk-os:tree-form", followRemote: true },
  treeLevel: { key: "plenk-os:tree-level", followRemote: false },
  graphShape: { key: "plenk-os:graph-shape", followRemote: true },
  graphSound: { key: "plenk-os:graph-sound", followRemote: true },
  graphPace: { key: "plenk-os:graph-pace", followRemote: false },
  graphFilters: { key: "plenk-os:graph-filters", followRemote: true },
  printWithProperties: { key: "plenk-os:print-with-properties", followRemote: false },
} as const satisfies Readonly<Record<string, AccountPrefPlace>>

export const accountPref = <T>(item: keyof typeof places, codec: PrefCodec<T>): PrefDefinition<T> =>
  definePref(codec, { scope: "account", item, ...places[item] })

/** What syncs is the stored text, whatever it means. */
export const accountPrefTexts = Object.entries(places).map(([item, { key }]) => ({
  item,
  key,
  ...storedText(key),
}))
