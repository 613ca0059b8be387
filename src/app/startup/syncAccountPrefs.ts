import { currentAccount } from "#data/account/account.ts"
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { storedText } from "#data/prefs/localValues.ts"
import { setPref } from "#data/prefs/preference.ts"
import { accountPrefRows, startPrefSync } from "#data/sync/prefSync.ts"
import { systemTimeZone } from "#model/dates/timeZone.ts"
import { zoneCodec } from "#settings/dialog/manualTimeZone.ts"

/** The time zone of the last used device, for things that the server does at a certain time. */
const deviceTimeZonePref = accountPref("deviceTimeZone", zoneCodec)

/** The user and time zone that were last reported. */
const reported = storedText("plenk-os:device-time-zone-reported")

const reportDeviceTimeZone = (): void => {
  const userId = currentAccount()?.user.id
  const zone = systemTimeZone()
  const report = `${userId}\n${zone}`
  if (!userId || reported.read() === report) return
  setPref(deviceTimeZonePref, zone)
  reported.write(report)
}

export const syncAccountPrefs = async (): Promise<void> => {
  await startPrefSync(accountPrefRows, currentAccount()?.user.id ?? "")
  reportDeviceTimeZone()
  // The device may be in another time zone when the user returns.
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") reportDeviceTimeZone()
  })
}
