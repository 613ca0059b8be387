/**
 * The page needs the texts of one language, and to start only those that its first script can ask
 * for. Each language becomes two files: those texts, and all others.
 */
import { readFileSync } from "node:fs"
import { dirname, join, resolve } from "node:path"
import { fileURLToPath } from "node:url"
import type { Plugin } from "vite"
import { supportedLanguages } from "../src/model/i18n/languages.ts"
import { messages } from "../src/model/i18n/messages.ts"

const languages = supportedLanguages.map(({ code }) => code)
const prefix = "\0texts:"
const source = fileURLToPath(new URL("../src", import.meta.url))

/** Takes the place of the module that holds all texts; its rows fill up column by column. */
const loaderCode = `
export const messages = {}
const load = {${languages
  .map(code => `"${code}": [() => import("texts:${code}"), () => import("texts:${code}/later")]`)
  .join()}}
const columns = ${JSON.stringify(languages)}
const loading = new Map()
const loaded = new Set()
const loadPart = (language, part) => {
  const name = language + part
  if (!loading.has(name)) {
    const fill = async () => {
      const { default: texts } = await load[language][part]()
      const column = columns.indexOf(language)
      for (const key in texts) (messages[key] ??= [])[column] = texts[key]
    }
    loading.set(name, fill().catch(error => {
      loading.delete(name)
      throw error
    }))
  }
  return loading.get(name)
}
export const hasTexts = language => loaded.has(language)
export const loadFirstTexts = async language => {
  await loadPart(language, 0)
  loaded.add(language)
}
export const loadTexts = async language => {
  await Promise.all([loadPart(language, 0), loadPart(language, 1)])
  loaded.add(language)
}`

/** The sources of everything that is loaded before the first note can be edited. */
const firstSources = (): string => {
  const found = new Map<string, string>()
  const follow = (file: string) => {
    if (found.has(file) || file.includes("/model/i18n/messages.ts")) return
    const code = readFileSync(file, "utf8")
    found.set(file, code)
    for (const [, path = ""] of code.matchAll(
      /^(?:import|export) (?!type )(?:[^"]*? from )?"([#.][^"]+\.tsx?)"/gm,
    )) {
      follow(path.startsWith("#") ? join(source, path.slice(1)) : resolve(dirname(file), path))
    }
  }
  follow(join(source, "app/main.ts"))
  follow(join(source, "app/application.ts"))
  return [...found.values()].join("\n")
}

/** Keys stand in the sources in full, or end in a value that is put in: `colors.${name}`. */
const isFirstKey = (): ((key: string) => boolean) => {
  const written = new Set<string>()
  const beginnings = new Set(["errors."])
  for (const [, text = "", end] of firstSources().matchAll(/["'`](\w+\.[\w.-]*)(["'`]|\$\{)/g)) {
    if (end === "${" || text.endsWith(".")) beginnings.add(text)
    else written.add(text)
  }
  return key => written.has(key) || [...beginnings].some(beginning => key.startsWith(beginning))
}

export const splitTexts = (): Plugin => {
  let isFirst: (key: string) => boolean
  return {
    name: "split-texts",
    apply: "build",
    enforce: "pre",
    buildStart: () => {
      isFirst = isFirstKey()
    },
    resolveId: id => (id.startsWith("texts:") ? `\0${id}` : null),
    load: id => {
      if (id.endsWith("/src/model/i18n/messages.ts")) return loaderCode
      if (!id.startsWith(prefix)) return null
      const [language, later] = id.slice(prefix.length).split("/")
      const column = languages.indexOf(language as (typeof languages)[number])
      const texts = Object.entries(messages)
        .filter(([key]) => isFirst(key) === !later)
        .map(([key, row]) => [key, row[column]])
      return `export default ${JSON.stringify(Object.fromEntries(texts))}`
    },
  }
}
