/** A time zone that the user has chosen instead of the device's. */
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { onPrefsFollowRemote, setPref, textCodec } from "#data/prefs/preference.ts"
import { isValidTimeZone, setTimeZone } from "#model/dates/timeZone.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { inAppShell, shellApiLevel } from "#shared/lib/platform.ts"

export const zoneCodec = textCodec<string | null>({
  parse: zone => zone || null,
  serialize: zone => zone,
})

/** Null means the time zone of the device. */
export const timeZonePref = accountPref("timeZone", zoneCodec)

/**
 * Older native shells draw dates themselves, in the device's time zone, so the user can't choose
 * another one there.
 */
export const manualTimeZoneAllowed = (): boolean => !inAppShell() || shellApiLevel() >= 6

const applyTimeZonePref = (): void =>
  setTimeZone(manualTimeZoneAllowed() ? timeZonePref.read() : null)

export const followTimeZone = (): void => {
  applyTimeZonePref()
  onPrefsFollowRemote([timeZonePref], applyTimeZonePref)
}

export const setManualTimeZone = (zone: string | null): void => {
  const next = isValidTimeZone(zone) ? zone : null
  if (next === timeZonePref.read()) return
  setPref(timeZonePref, next)
  applyTimeZonePref()
  emitEvent("timeZone.changed", { mode: next ? "manual" : "auto" })
}
