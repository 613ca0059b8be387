/** Which effects of the matrix theme the user wants to see. */
import { colorThemePref } from "#core/navigation/theme/themeStore.ts"
import { storedText } from "#data/prefs/localValues.ts"
import { accountPref, textCodec } from "#data/prefs/preference.ts"
import { todayString } from "#model/dates/timeZone.ts"

export const matrixThemeId = "matrix"

const effectPref = (key: string, item: string) =>
  accountPref<boolean>(
    key,
    { item, followRemote: true },
    textCodec({ parse: raw => raw !== "off", serialize: on => (on ? "on" : "off") }),
  )

export const matrixRainPref = effectPref("plenk-os:matrix-rain", "matrixRain")
export const matrixIntroPref = effectPref("plenk-os:matrix-intro", "matrixIntro")

/** The intro belongs to the start: who picks the theme later on doesn't see it. */
const startedInMatrix = colorThemePref.read() === matrixThemeId

/** The day of the last intro on this device. */
const introDay = storedText("plenk-os:matrix-intro-shown")

export const shouldShowMatrixIntro = (): boolean =>
  startedInMatrix && matrixIntroPref.read() && introDay.read() !== todayString()

export const rememberMatrixIntro = (): void => void introDay.write(todayString())
