import { storedJson } from "../prefs/localValues.ts"

/** The record with `confirmedAt`, the time when the server last confirmed it. */
export const lastAccount = storedJson("plenk-os:last-me", value => value)
