/** "en" for a text that is mostly English, so that it is set and read aloud as such. */
export const textLanguageHint = (text: string): "en" | undefined => {
  let [letters, ideographs] = [0, 0]
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index)
    if ((code | 32) > 96 && (code | 32) < 123) letters++
    else if ((code > 0x33ff && code < 0xa000) || (code > 0xf8ff && code < 0xfb00)) ideographs++
  }
  return letters > 2 * ideographs ? "en" : undefined
}
