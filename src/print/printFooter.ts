/** The title and the page numbers at the foot of every printed page. */
import type { Language } from "#model/i18n/languages.ts"
import { translatorFor } from "#model/i18n/translate.ts"

/** A text as a string of a style sheet, whatever signs it holds. */
const cssString = (text: string): string => {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: These are what would end the string.
  const escaped = text.replace(/["\\\u0000-\u001f\u007f]/g, sign => {
    const code = sign.codePointAt(0)!
    return `\\${code.toString(16)} `
  })
  return `"${escaped}"`
}

const places = { title: "__PRINT_TITLE__", page: "__PRINT_PAGE__", pages: "__PRINT_PAGES__" }

/** The browser alone knows the numbers, so the text is cut where they go. */
export const footerRule = (title: string, language: Language): string => {
  const values: Readonly<Record<string, string>> = {
    [places.title]: cssString(title),
    [places.page]: "counter(page)",
    [places.pages]: "counter(pages)",
  }
  const content = translatorFor(language)("print.footer", places)
    .split(/(__PRINT_[A-Z]+__)/)
    .filter(piece => piece)
    .map(piece => values[piece] ?? cssString(piece))
    .join(" ")
  return `@media print { @page { @bottom-center { content: ${content}; font-size: 9pt; color: #71717a; } } }`
}
