import { devicePref, textCodec } from "./preference.ts"

/** While it is on, a press on a text only reads it. The native shells switch it. */
export const readingModePref = devicePref<boolean>(
  "plenk-os:reading-mode",
  textCodec({ parse: raw => raw === "on", serialize: isOn => (isOn ? "on" : null) }),
)
