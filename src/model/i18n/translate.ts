import { createListeners } from "#shared/lib/listeners.ts"
import {
  defaultLanguage,
  intlLocale,
  type Language,
  type Message,
  pickLanguage,
  type TextRow,
} from "./languages.ts"
import { loadTexts, type MessageKey, messages } from "./messages.ts"

export type MessageParams = Readonly<Record<string, unknown>>

const columnOf: Record<Language, number> = { "zh-CN": 0, "zh-TW": 1, en: 2 }

let current: Language = defaultLanguage
/** The language that shows as soon as its texts are loaded. */
let wanted: Language = current
let saveChoice: (language: Language) => void = () => {}
const listeners = createListeners()

export const currentLanguage = (): Language => current

export const onLanguageChange = listeners.add

const show = (language: Language) => {
  if (typeof document !== "undefined") document.documentElement.lang = language
  if (language === current) return
  current = language
  listeners.tell()
}

const makeCurrent = (language: Language) => {
  wanted = language
  const loading = loadTexts(language)
  if (!loading) return show(language)
  loading
    .then(() => wanted === language && show(language))
    .catch(error => console.warn("[language]", error))
}

export const initLanguage = (choice: {
  preferred: readonly string[]
  saved?: string | null
  save: (language: Language) => void
}): void => {
  saveChoice = choice.save
  makeCurrent(pickLanguage(choice.preferred, choice.saved))
}

export const setLanguage = (language: Language): void => {
  makeCurrent(language)
  saveChoice(language)
}

const numberFormats = new Map<Language, Intl.NumberFormat>()

export const formatNumber = (value: number, language = current): string => {
  // All languages here group digits alike, and the first `NumberFormat` of a
  // page takes the browser 40 ms.
  if (Number.isSafeInteger(value)) return String(value).replace(/\B(?=(\d{3})+$)/g, ",")
  let format = numberFormats.get(language)
  if (!format) numberFormats.set(language, (format = new Intl.NumberFormat(intlLocale(language))))
  return format.format(value)
}

/** Placeholders without a value stay as written. */
export const fillTemplate = (text: string, values: MessageParams): string =>
  text.replace(/\{\{(\w+)\}\}/g, (whole, name: string) =>
    Object.hasOwn(values, name) && values[name] !== undefined ? String(values[name]) : whole,
  )

const messageOf = (key: string, language: Language): Message | null => {
  if (!Object.hasOwn(messages, key)) return null
  const row = (messages as Readonly<Record<string, TextRow>>)[key]!
  return row[columnOf[language]] || row[columnOf[current]] || null
}

const pluralRules = new Intl.PluralRules("en")

const textIn = (language: Language, key: string, params: MessageParams = {}): string => {
  const message = messageOf(key, language)
  // A key from stored or foreign data may have no text; the key itself says more than nothing.
  if (message === null) return key
  const values: Record<string, unknown> = {}
  for (const [name, value] of Object.entries(params)) {
    values[name] = typeof value === "number" ? formatNumber(value, language) : value
  }
  if (typeof params.count === "number") values.formattedCount = values.count
  if (typeof message === "string") return fillTemplate(message, values)
  const forms = message as Readonly<Record<string, string>>
  const isNumber = (value: unknown): value is number => typeof value === "number"
  const number = [params.count, ...Object.values(params)].find(isNumber)
  const form = number === undefined ? "other" : pluralRules.select(number)
  return fillTemplate(forms[form] ?? forms.other ?? key, values)
}

type Translate = (key: MessageKey, params?: MessageParams) => string

export const translate: Translate = (key, params) => textIn(current, key, params)

export const translatorFor =
  (language: Language): Translate =>
  (key, params) =>
    textIn(language, key, params)

/** Translates a key that is known only at run time, such as the code of an issue. */
export const translateAny = (key: string, params?: MessageParams, language = current): string =>
  textIn(language, key, params)

/** The list or record of texts of a key, as it stands. */
export const translateObject = (key: MessageKey): Message => messageOf(key, current)!
