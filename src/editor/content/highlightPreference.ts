/*
 * Remembers the last picked highlight in an account preference: a stored value outside the palette
 * is read as the default, and picking such a value or the current one writes nothing.
 */
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { setPref, textCodec } from "#data/prefs/preference.ts"
import { defaultHighlight, isPaletteHighlight } from "./colors.ts"

/** The colour of new highlights: the one that was picked last. */
export const highlightColorPref = accountPref<string>(
  "highlightColor",
  textCodec({
    parse: raw => (isPaletteHighlight(raw) ? raw : defaultHighlight.value),
    serialize: value => value,
  }),
)

export const currentHighlightColor = (): string => highlightColorPref.read()

export const rememberHighlightColor = (value: string): void => {
  if (isPaletteHighlight(value) && value !== currentHighlightColor()) {
    setPref(highlightColorPref, value)
  }
}
