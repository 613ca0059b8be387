import { storedJson } from "../prefs/localValues.ts"

/** The last known account, and in `confirmedAt` the time when the server last confirmed it. */
export const lastAccount = storedJson("plenk-os:last-me", value => value)
