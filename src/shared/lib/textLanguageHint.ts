/**
 * For the `lang` of a text of the user's: "en" when it is mostly English, so that it is set and read
 * aloud as such. "" keeps other texts from counting as English in an English page.
 */
export const textLanguageHint = (text: string): "en" | "" | undefined => {
  let [letters, ideographs] = [0, 0]
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index)
    if ((code | 32) > 96 && (code | 32) < 123) letters++
    else if ((code > 0x33ff && code < 0xa000) || (code > 0xf8ff && code < 0xfb00)) ideographs++
  }
  if (letters > 2 * ideographs) return "en"
  return ideographs && document.documentElement.lang === "en" ? "" : undefined
}
