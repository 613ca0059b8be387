/**
 * Puts the texts of each language into a file of their own, so that a page begins with one language. The
 * others follow once the first note is shown, since commands are found by their names in any language.
 */
import { fileURLToPath } from "node:url"
import type { Plugin } from "vite"
import { supportedLanguages } from "../src/model/i18n/languages.ts"
import { messages } from "../src/model/i18n/messages.ts"

const tables = fileURLToPath(new URL("../src/model/i18n/messages.ts", import.meta.url))
export const textsPrefix = "texts-of-"

const columns = supportedLanguages.map(({ code }) => code)

const loader = `
const files = {${columns.map(code => `"${code}": () => import("${textsPrefix}${code}")`)}}
const columns = ${JSON.stringify(columns)}
const loaded = new Set()
export const messages = {}
export const loadTexts = language =>
  loaded.has(language)
    ? null
    : files[language]().then(({ default: texts }) => {
        const column = columns.indexOf(language)
        for (const key in texts) (messages[key] ??= [])[column] = texts[key]
        loaded.add(language)
      })
`

export const textsByLanguage = (): Plugin => ({
  name: "texts-by-language",
  apply: "build",
  enforce: "pre",
  resolveId: id => (id.startsWith(textsPrefix) ? id : null),
  load: id => {
    if (id === tables) return loader
    if (!id.startsWith(textsPrefix)) return null
    const column = columns.findIndex(code => id.endsWith(code))
    const texts = Object.entries(messages).map(([key, row]) => [key, row[column]])
    // The parser is quicker with a text than with an object of thousands of keys.
    return `export default JSON.parse(${JSON.stringify(JSON.stringify(Object.fromEntries(texts)))})`
  },
})
