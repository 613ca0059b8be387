/** How names are compared: titles, aliases, tags and links all meet through `titleKey`. */

export const nfc = (text: string): string => text.normalize("NFC")

const toAscii = (char: string): string => String.fromCharCode(char.charCodeAt(0) - 0xfee0)

const halfWidth = (text: string): string => text.replace(/[\uff01-\uff5e]/g, toAscii)

/** A phone sets curly ones, and whoever searches types these. */
export const straightQuotes = (text: string): string =>
  text.replace(/[\u2018\u2019\u02bc]/g, "'").replace(/[\u201c\u201d]/g, '"')

/** How texts are searched. Composed letters stay one each, so that a place here is the one in the text. */
export const searchKey = (text: string): string =>
  straightQuotes(halfWidth(nfc(text))).toLowerCase()

/** Of Latin, Greek, Cyrillic, Hebrew and Arabic letters. Those of Japanese and Indian ones make other letters. */
const accents =
  /[\u0300-\u036f\u0591-\u05bd\u05bf\u05c1\u05c2\u05c4\u05c5\u05c7\u0640\u064b-\u065f\u0670]/g
const mayHaveAccents = /[\u00c0-\u06ff\u1e00-\u1fff]/

/** Letters that are written with others where the keyboard lacks them. */
const substitutes: Readonly<Record<string, string>> = {
  ß: "ss",
  æ: "ae",
  œ: "oe",
  ø: "o",
  ł: "l",
  đ: "d",
  ð: "d",
  þ: "th",
  ı: "i",
}

/** What "Núñez" has in common with "Nunez", given in lower case. */
export const withoutAccents = (text: string): string =>
  mayHaveAccents.test(text)
    ? text
        .normalize("NFD")
        .replace(accents, "")
        .normalize("NFC")
        .replace(/[ßæœøłđðþı]/g, letter => substitutes[letter]!)
    : text

/** How lists are searched, for whoever has another keyboard than the one that the names were typed on. */
export const plainKey = (text: string): string => withoutAccents(searchKey(text))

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

/** Two names are the same name when their keys are equal: "第 3 章" is "第3章". */
export const titleKey = (text: string): string => {
  let key = keys.get(text)
  if (key === undefined) {
    key = computeKey(text)
    if (keys.size > keyLimit) keys.clear()
    keys.set(text, key)
  }
  return key
}

/** The key of a name whatever its quotation marks: what a phone calls "Ann’s" is typed as "Ann's". */
export const straightKey = (text: string): string => straightQuotes(titleKey(text))

/** The title itself, or with the first free number: "Plan (2)". */
export const uniqueTitle = (title: string, isTaken: (title: string) => boolean): string => {
  let free = title
  for (let n = 2; isTaken(free); n++) free = `${title} (${n})`
  return free
}

/** Names typed as one text; null when there is none. */
export const parseAliases = (text: string): string[] | null => {
  const names = text
    .split(/[,，、]/)
    .map(name => name.trim())
    .filter(name => name !== "")
  return names.length > 0 ? [...new Set(names)] : null
}

/** The simple reading of a tag's title; `splitTitleParent` minds web addresses as well. */
export const splitTitlePath = (title: string): { parent: string; leaf: string } => {
  const at = title.lastIndexOf("/")
  if (at <= 0 || at === title.length - 1) return { parent: "", leaf: title }
  return { parent: title.slice(0, at), leaf: title.slice(at + 1) }
}

let chineseOrder: Intl.Collator | undefined

/**
 * Lists of names have the order of Chinese dictionaries, whatever the language of the application. An
 * old phone takes a fifth of a second to read those, which no page needs for its first line.
 */
export const compareNamesZh = (a: string, b: string): number => {
  chineseOrder ??= new Intl.Collator("zh")
  return chineseOrder.compare(a, b)
}

interface Titled {
  readonly title: string
}

export const compareTitlesZh = (a: Titled, b: Titled): number => compareNamesZh(a.title, b.title)
