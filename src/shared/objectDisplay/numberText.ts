/** Numbers are shown, and read, as the first of the browser's languages writes them. */
import { translate } from "#model/i18n/translate.ts"
import { yearProperties } from "#model/objects/builtinProperties.ts"
import { cacheLast } from "#model/objects/objectGroups.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { readNumber } from "#model/objects/writtenNumbers.ts"

const inLanguage = cacheLast((language: string | undefined) => {
  const format = new Intl.NumberFormat(language, {
    maximumFractionDigits: 10,
    // Groups digits only from 10,000 on, since many smaller numbers are years.
    useGrouping: "min2",
    numberingSystem: "latn",
  })
  // Some languages only have a code for what everybody writes with a sign, as the Swiss for euros.
  const signsOf = (currency: string) =>
    [language, "en"].flatMap(writtenIn =>
      (["code", "symbol", "narrowSymbol"] as const).map(currencyDisplay =>
        new Intl.NumberFormat(writtenIn, { style: "currency", currency, currencyDisplay })
          .formatToParts(0)
          .find(({ type }) => type === "currency")!
          .value.normalize("NFKC"),
      ),
    )
  let currencies: ReadonlySet<string> | undefined
  return {
    format,
    decimalSign: format.formatToParts(0.5).find(({ type }) => type === "decimal")!.value,
    // Codes count in capitals only: "2 cup" is no money.
    isCurrency: (text: string): boolean => {
      currencies ??= new Set(["元", ...Intl.supportedValuesOf("currency").flatMap(signsOf)])
      return currencies.has(text)
    },
  }
})

const ownFormat = () => inLanguage(navigator.languages[0])

export const numberText = (value: number, { id }: Pick<PropertyDefinition, "id">): string =>
  yearProperties.some(property => property.id === id)
    ? String(value)
    : // Some languages put marks for the direction around a minus.
      ownFormat()
        .format.format(value)
        .replace(/\p{Cf}/gu, "")

/** What stands before and behind a number. The minus comes first, or directly before the digits. */
const beside = /^([-−+]?)\s*([^\d\s.,−+-]*)\s*(.*\d)\s*([^\d\s.,]*\.?)$/

const withoutCurrency = (text: string): string => {
  const [, minus = "", before = "", number = "", after = ""] =
    beside.exec(text.normalize("NFKC").trim()) ?? []
  const signs = [before, after].filter(Boolean)
  return signs.length && signs.every(ownFormat().isCurrency) ? minus + number : text
}

/** Reads a typed number, which may have a currency beside it. A text says why there is none. */
export const readTypedNumber = (text: string): number | string => {
  const read = readNumber(withoutCurrency(text))
  if (typeof read === "number") {
    return Number.isNaN(read) ? translate("objectTypes.notANumber") : read
  }
  return read.sign === ownFormat().decimalSign ? read.asDecimal : read.asThousands
}
