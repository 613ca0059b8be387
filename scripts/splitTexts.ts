/** The page needs the texts of one language to start, so each language gets a file of its own. */
import type { Plugin } from "vite"
import { supportedLanguages } from "../src/model/i18n/languages.ts"
import { messages } from "../src/model/i18n/messages.ts"

const languages = supportedLanguages.map(({ code }) => code)
const prefix = "\0texts:"

/** Takes the place of the module that holds all texts; its rows fill up column by column. */
const loaderCode = `
export const messages = {}
const load = {${languages.map(code => `"${code}": () => import("texts:${code}")`).join()}}
const columns = ${JSON.stringify(languages)}
const loaded = new Set()
export const hasTexts = language => loaded.has(language)
export const loadTexts = async language => {
  const { default: texts } = await load[language]()
  const column = columns.indexOf(language)
  for (const key in texts) (messages[key] ??= [])[column] = texts[key]
  loaded.add(language)
}`

export const splitTexts = (): Plugin => ({
  name: "split-texts",
  apply: "build",
  enforce: "pre",
  resolveId: id => (id.startsWith("texts:") ? `\0${id}` : null),
  load: id => {
    if (id.endsWith("/src/model/i18n/messages.ts")) return loaderCode
    if (!id.startsWith(prefix)) return null
    const column = languages.indexOf(id.slice(prefix.length) as (typeof languages)[number])
    const texts = Object.entries(messages).map(([key, row]) => [key, row[column]])
    return `export default ${JSON.stringify(Object.fromEntries(texts))}`
  },
})
