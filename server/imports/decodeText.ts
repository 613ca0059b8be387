/** Reads the text of a file in whatever encoding an old program has written it. */
import { isUtf8 } from "node:buffer"
import { detectAll } from "jschardet"
import { markedEncoding, withPlainLines } from "#exchange/foreignNotes/fileText.ts"

const western = "windows-1252"

/** Encodings whose letters stand alone among others, as in "Grüße". */
const latin: Readonly<Record<string, string>> = {
  "windows-1252": western,
  "windows-1250": "windows-1250",
  "windows-1254": "windows-1254",
  "iso-8859-2": "iso-8859-2",
}

/** All encodings that are told apart, by the names that the detector has for them. */
const all: Readonly<Record<string, string>> = {
  ...latin,
  "windows-1251": "windows-1251",
  "windows-1253": "windows-1253",
  "koi8-r": "koi8-r",
  cp949: "euc-kr",
  cp932: "shift_jis",
  "euc-jp": "euc-jp",
  gb18030: "gb18030",
  big5hkscs: "big5",
  big5: "big5",
}

const guessEncoding = (bytes: Buffer): string => {
  const hasOtherScript = /[\x80-\xFF]{3}/.test(bytes.toString("latin1"))
  const encodings = hasOtherScript ? all : latin
  const found = detectAll(bytes, {
    detectEncodings: Object.keys(encodings),
    minimumThreshold: 0,
  }).map(({ encoding, confidence }) => ({
    encoding: encodings[encoding?.toLowerCase() ?? ""] ?? western,
    confidence,
  }))
  const [best] = found
  // In a short text the others are hardly less likely, but rarer.
  const usual = found.find(({ encoding }) => encoding === western)
  return !best || (usual && usual.confidence > best.confidence * 0.8) ? western : best.encoding
}

/** The characters for the bytes 80 to 9F. Some versions of the decoder read them as control characters. */
const westernSigns = "€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8DŽ\x8F\x90‘’“”•–—˜™š›œ\x9DžŸ"

const decodeBytes = (bytes: Buffer, encoding: string): string =>
  encoding === western
    ? bytes
        .toString("latin1")
        .replace(/[\x80-\x9F]/g, sign => westernSigns[sign.charCodeAt(0) - 0x80]!)
    : new TextDecoder(encoding).decode(bytes)

const count = (text: string, character: RegExp): number => text.match(character)?.length ?? 0

interface DecodedText {
  readonly text: string
  readonly isGuessed: boolean
}

export const decodeText = (bytes: Buffer): DecodedText => {
  const usual = bytes.toString("utf8")
  // A few damaged letters don't make it another encoding.
  const isOther = !isUtf8(bytes) && count(usual, /\uFFFD/g) > count(usual, /[^\0-\x7F\uFFFD]/g)
  const marked = markedEncoding(bytes)
  const text = isOther ? decodeBytes(bytes, marked ?? guessEncoding(bytes)) : usual
  return {
    text: withPlainLines(text),
    isGuessed: isOther && marked === undefined,
  }
}

export const decodeNote = (bytes: Buffer): string => decodeText(bytes).text
