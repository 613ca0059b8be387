import { currentAccount } from "#data/account/account.ts"
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { storedText } from "#data/prefs/localValues.ts"
import { setPref } from "#data/prefs/preference.ts"
import { accountPrefRows, startPrefSync } from "#data/sync/prefSync.ts"
import { systemTimeZone } from "#model/dates/timeZone.ts"
import { zoneCodec } from "#settings/dialog/manualTimeZone.ts"

/** Where the user was last, for what the server does by the clock. */
const deviceTimeZonePref = accountPref("deviceTimeZone", zoneCodec)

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

export const syncAccountPrefs = async (): Promise<void> => {
  await startPrefSync(accountPrefRows, currentAccount()?.user.id ?? "")
  reportDeviceTimeZone()
  // By the time the user comes back, the device may have travelled.
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") reportDeviceTimeZone()
  })
}
