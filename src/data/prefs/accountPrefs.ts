import { languageKey } from "#model/i18n/languages.ts"
import { themeKeys } from "#shared/lib/theme/themes.ts"
import { storedText } from "./localValues.ts"
import { definePref, type PrefCodec, type PrefDefinition } from "./preference.ts"

interface AccountPrefPlace {
  /** The key of this device's copy in local storage. */
  readonly key: string
  /** Whether changes from another device show at once, or only when the value is next read. */
  readonly followRemote: boolean
}

/**
 * The preferences that follow the user to other devices, by the name of their row in the account's
 * settings. To add one, add a line here and call `accountPref` with its name where it is used.
 */
const places = {
  colorTheme: { key: themeKeys.theme, followRemote: true },
  contrast: { key: themeKeys.contrast, followRemote: true },
  matrixRain: { key: "plenk-os:matrix-rain", followRemote: true },
  matrixIntro: { key: "plenk-os:matrix-intro", followRemote: true },
  language: { key: languageKey, followRemote: true },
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

/** The sync of preferences handles the stored texts and doesn't need to understand them. */
export const accountPrefTexts = Object.entries(places).map(([item, { key }]) => ({
  item,
  key,
  ...storedText(key),
}))
