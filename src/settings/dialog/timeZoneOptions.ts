/** Time zones as people look for them: by offset, name or city. */
import { intlLocale, type Language } from "#model/i18n/languages.ts"

interface TimeZoneOption {
  readonly zone: string
  readonly label: string
  /** Minutes east of Greenwich. */
  readonly offset: number
  /**
   * Already lowercase, as the search compares it with a lowercase query.
   */
  readonly search: string
}

/** Empty for what the browser doesn't know. */
const zoneName = (
  zone: string,
  time: number,
  locale: string,
  style: "shortOffset" | "longGeneric",
): string => {
  try {
    const format = new Intl.DateTimeFormat(locale, { timeZone: zone, timeZoneName: style })
    return format.formatToParts(time).find(({ type }) => type === "timeZoneName")?.value ?? ""
  } catch {
    // An unknown zone makes the constructor throw; callers treat the empty text as "no name".
    return ""
  }
}

/**
 * Turns "GMT+5:45" into 5 * 60 + 45 = 345. A text without a sign, such as "GMT", gives 0.
 */
const offsetMinutes = (text: string): number => {
  const [, sign, hours = "0", minutes = "0"] = /^GMT([+-])(\d{1,2})(?::(\d{2}))?$/.exec(text) ?? []
  return sign ? (sign === "-" ? -1 : 1) * (Number(hours) * 60 + Number(minutes)) : 0
}

export const timeZoneOption = (zone: string, time: number, language: Language): TimeZoneOption => {
  // The locale is fixed because offsetMinutes can parse only this English form. An unknown zone
  // counts as GMT.
  const offsetText = zoneName(zone, time, "en-US", "shortOffset") || "GMT"
  const generic = zoneName(zone, time, language, "longGeneric")
  const city = zone.slice(zone.lastIndexOf("/") + 1).replaceAll("_", " ")
  // Leaves out generic names that add nothing to the offset or the city; the label is then "(GMT)
  // City".
  const isNamed = generic && !/^(?:GMT|UTC)/.test(generic) && generic !== city
  const label = `(${offsetText}) ${isNamed ? `${generic} · ${city}` : city}`
  return {
    zone,
    label,
    offset: offsetMinutes(offsetText),
    search: `${label} ${zone}`.toLowerCase(),
  }
}

export const listTimeZones = (extra: readonly string[]): string[] => {
  let known: readonly string[] = []
  try {
    known = Intl.supportedValuesOf("timeZone")
  } catch {
    // The zones in use are listed all the same.
  }
  // The extra zones are appended even if the browser's list lacks them, and duplicates collapse.
  return [...new Set([...known, ...extra])]
}

export const sortTimeZoneOptions = (
  zones: readonly string[],
  time: number,
  language: Language,
): TimeZoneOption[] => {
  // The collator's compare is a bound function, so it works without the collator object.
  const { compare } = new Intl.Collator(intlLocale(language))
  return zones
    .map(zone => timeZoneOption(zone, time, language))
    .sort((a, b) => a.offset - b.offset || compare(a.label, b.label))
}

export const filterTimeZoneOptions = (
  options: readonly TimeZoneOption[],
  query: string,
): readonly TimeZoneOption[] => {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  // Every word must occur somewhere, in any order: "york new" finds "America/New_York". No words
  // means no restriction.
  return options.filter(({ search }) => words.every(word => search.includes(word)))
}
