/**
 * The `lang` of a text that the user wrote, for quotation marks, hyphens and screen readers: "en" if it is
 * mostly English. A Chinese text has the language of the page, or "" in an English page.
 */
export const textLanguageHint = (text: string): string | undefined => {
  let [letters, ideographs] = [0, 0]
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index)
    if ((code | 32) > 96 && (code | 32) < 123) letters++
    else if ((code > 0x33ff && code < 0xa000) || (code > 0xf8ff && code < 0xfb00)) ideographs++
  }
  if (letters > 2 * ideographs) return "en"
  if (!ideographs) return undefined
  const { lang } = document.documentElement
  return lang === "en" ? "" : lang
}
