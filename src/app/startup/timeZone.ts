import { currentAccount } from "#data/account/account.ts"
import { storedText } from "#data/prefs/localValues.ts"
import { accountPref, onPrefsFollowRemote, setPref, textCodec } from "#data/prefs/preference.ts"
import { isValidTimeZone, setTimeZone, systemTimeZone } from "#model/dates/timeZone.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { inAppShell, shellApiLevel } from "#shared/lib/platform.ts"

const zoneCodec = textCodec<string | null>({ parse: zone => zone || null, serialize: zone => zone })

/** The zone that the user chose; null follows the device. */
export const timeZonePref = accountPref(
  "plenk-os:time-zone",
  { item: "timeZone", followRemote: true },
  zoneCodec,
)

/** Where the user was last, for what the server does by the clock. */
export const deviceTimeZonePref = accountPref(
  "plenk-os:device-time-zone",
  { item: "deviceTimeZone", followRemote: false },
  zoneCodec,
)

/** Older shells draw dates of their own, in the zone of the device. */
export const manualTimeZoneAllowed = (): boolean => !inAppShell() || shellApiLevel() >= 6

const applyTimeZone = (): void => setTimeZone(manualTimeZoneAllowed() ? timeZonePref.read() : null)

export const followTimeZone = (): void => {
  applyTimeZone()
  onPrefsFollowRemote([timeZonePref], applyTimeZone)
}

export const setManualTimeZone = (zone: string | null): void => {
  const next = isValidTimeZone(zone) ? zone : null
  if (next === timeZonePref.read()) return
  setPref(timeZonePref, next)
  applyTimeZone()
  emitEvent("timeZone.changed", { mode: next ? "manual" : "auto" })
}

// What the account learns of the device

/** User and zone of the last report. */
const reported = storedText("plenk-os:device-time-zone-reported")

const reportDeviceTimeZone = (): void => {
  const userId = currentAccount()?.user.id
  const zone = systemTimeZone()
  const report = `${userId}\n${zone}`
  if (!userId || reported.read() === report) return
  setPref(deviceTimeZonePref, zone)
  reported.write(report)
}

/** Now, and whenever the user comes back: by then the device may have travelled. */
export const followDeviceTimeZone = (): void => {
  reportDeviceTimeZone()
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") reportDeviceTimeZone()
  })
}
