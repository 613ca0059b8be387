/** How names are compared: titles, aliases, tags and links all meet through `titleKey`. */

export const nfc = (text: string): string => text.normalize("NFC")

const toAscii = (char: string): string => String.fromCharCode(char.charCodeAt(0) - 0xfee0)

const halfWidth = (text: string): string => text.replace(/[\uff01-\uff5e]/g, toAscii)

/** Phones type curly quotes, and people search with straight ones. */
export const straightQuotes = (text: string): string =>
  text.replace(/[\u2018-\u201a\u02bc]/g, "'").replace(/[\u201c-\u201e]/g, '"')

/**
 * The form in which texts are searched. Every letter stays one letter, so that an
 * offset holds in the text itself.
 */
export const searchKey = (text: string): string =>
  straightQuotes(halfWidth(nfc(text))).toLowerCase()

/** The comparable form of a name: composed, half-width, single blanks, lower case. */
export const normalizeTitle = (text: string): string =>
  halfWidth(nfc(text)).trim().replace(/\s+/g, " ").toLowerCase()

const cjk =
  "[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}\u3001-\u303f]"
const blankBesideCjk = new RegExp(`(?<=${cjk}) | (?=${cjk})`, "gu")
const blankBesideDigit = /(?<=\p{L}) (?=\p{Nd})|(?<=\p{Nd}) (?=\p{L})/gu

const computeKey = (text: string): string => {
  const title = normalizeTitle(text)
  if (!title.includes(" ")) return title
  return title.replace(blankBesideCjk, "").replace(blankBesideDigit, "")
}

const keys = new Map<string, string>()
const keyLimit = 60_000
/** In characters. Keys of longer texts aren't kept, as thousands of them would take all memory. */
const longestKept = 1000

/**
 * Two names are the same name when their keys are equal: "第 3 章" is "第3章". The server stores the keys of
 * all names. If their form changes, it has to empty its table `named_spaces`, and reads them again.
 */
export const titleKey = (text: string): string => {
  let key = keys.get(text)
  if (key === undefined) {
    key = computeKey(text)
    if (text.length > longestKept) return key
    if (keys.size > keyLimit) keys.clear()
    keys.set(text, key)
  }
  return key
}

/** The key of a name with straight quotes, since a phone writes "Ann’s" for what is typed as "Ann's". */
export const straightKey = (text: string): string => straightQuotes(titleKey(text))

/** The title itself, or the title with the first free number: "Plan (2)". */
export const uniqueTitle = (title: string, isTaken: (title: string) => boolean): string => {
  let free = title
  for (let n = 2; isTaken(free); n++) free = `${title} (${n})`
  return free
}

/** The names in a typed list of aliases; null when there is none. */
export const parseAliases = (text: string): string[] | null => {
  const names = text
    .split(/[,，、]/)
    .map(name => name.trim())
    .filter(name => name !== "")
  return names.length > 0 ? [...new Set(names)] : null
}

/**
 * Splits a tag's title at its last slash. `splitTitleParent` also knows web addresses,
 * whose slashes don't count.
 */
export const splitTitlePath = (title: string): { parent: string; leaf: string } => {
  const at = title.lastIndexOf("/")
  if (at <= 0 || at === title.length - 1) return { parent: "", leaf: title }
  return { parent: title.slice(0, at), leaf: title.slice(at + 1) }
}

/** The order of names in a language. Their numbers count as such: "第2章" comes before "第10章". */
export const nameOrder = (locale: string): Intl.Collator =>
  new Intl.Collator(locale, { numeric: true })

let chineseOrder: Intl.Collator | undefined

/**
 * Compares names in the order of Chinese dictionaries, whatever the language of the application.
 * Loading that order takes an old phone a fifth of a second, so it waits until a list needs it.
 */
export const compareNamesZh = (a: string, b: string): number => {
  chineseOrder ??= nameOrder("zh")
  return chineseOrder.compare(a, b)
}

interface Titled {
  readonly title: string
}

export const compareTitlesZh = (a: Titled, b: Titled): number => compareNamesZh(a.title, b.title)
