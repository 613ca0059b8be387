import { currentAccount } from "#data/account/account.ts"
import { storedText } from "#data/prefs/localValues.ts"
import { accountPref, setPref } from "#data/prefs/preference.ts"
import { systemTimeZone } from "#model/dates/timeZone.ts"
import { zoneCodec } from "#settings/dialog/manualTimeZone.ts"

/** Where the user was last, for what the server does by the clock. */
export const deviceTimeZonePref = accountPref(
  "plenk-os:device-time-zone",
  { item: "deviceTimeZone", followRemote: false },
  zoneCodec,
)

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
