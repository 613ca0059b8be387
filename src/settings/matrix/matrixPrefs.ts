/** Which effects of the matrix theme are switched on. */
import { colorThemePref } from "#core/navigation/theme/themeStore.ts"
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { storedText } from "#data/prefs/localValues.ts"
import { textCodec } from "#data/prefs/preference.ts"
import { todayString } from "#model/dates/timeZone.ts"

export const matrixThemeId = "matrix"

const effectCodec = textCodec<boolean>({
  parse: raw => raw !== "off",
  serialize: on => (on ? "on" : "off"),
})

export const matrixRainPref = accountPref("matrixRain", effectCodec)
export const matrixIntroPref = accountPref("matrixIntro", effectCodec)

/**
 * The intro is only shown if the page was started with this theme, and not when the user chooses it
 * later.
 */
const startedInMatrix = colorThemePref.read() === matrixThemeId

/** The date of the last intro on this device. */
const introDay = storedText("plenk-os:matrix-intro-shown")

export const shouldShowMatrixIntro = (): boolean =>
  startedInMatrix && matrixIntroPref.read() && introDay.read() !== todayString()

export const rememberMatrixIntro = (): void => void introDay.write(todayString())
