/**
 * Converts values of properties to text, for cells and read-only lines, and reads typed numbers.
 */
import { formatInTimeZone } from "#model/dates/dayLabels.ts"
import { intlLocale, type Language } from "#model/i18n/languages.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { yearProperties } from "#model/objects/builtinProperties.ts"
import { optionWords } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { kindInfo, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { linkedIdsOf, selectedOptions } from "#model/objects/propertyValues.ts"
import { readNumber } from "#model/objects/writtenNumbers.ts"
import { textOf } from "#shared/lib/textOf.ts"

/** Removes the scheme, and the middle of a long address. */
export const shortenUrl = (url: string, max = 44): string => {
  const address = url.replace(/^https?:\/\//i, "")
  if (address.length <= max) return address
  const head = Math.floor(max / 2)
  return `${address.slice(0, head)}…${address.slice(head + 1 - max)}`
}

export const formatDateTime = (time: number, language: Language): string =>
  formatInTimeZone(time, { dateStyle: "medium", timeStyle: "short" }, language)

/** Groups digits only from 10,000 on, since many smaller numbers are years. */
const numberFormat = { maximumFractionDigits: 10, useGrouping: "min2" } as const

const numberText = (value: number, { id }: PropertyDefinition, language: Language): string =>
  yearProperties.some(property => property.id === id)
    ? String(value)
    : new Intl.NumberFormat(intlLocale(language), numberFormat).format(value)

/** Whether one of the languages of the device writes decimals behind a comma. */
const hasDecimalComma = (): boolean =>
  navigator.languages.some(language => new Intl.NumberFormat(language).format(0.5).includes(","))

/**
 * Reads a typed number. A text says why there is none. "1,250" and "1.250" are read as the application shows
 * numbers, unless somebody is used to the opposite.
 */
export const readTypedNumber = (text: string): number | string => {
  const read = readNumber(text)
  if (typeof read === "number") {
    return Number.isNaN(read) ? translate("objectTypes.notANumber") : read
  }
  if (!hasDecimalComma()) return read.sign === "," ? read.asThousands : read.asDecimal
  const [whole, decimal] = [String(read.asThousands), text.trim().replace(read.sign, ".")]
  return translate("objectTypes.unclearNumber", { whole, decimal: `${decimal}0` })
}

/** Turns "2026-03-05T09:00/17:00" into "2026-03-05 09:00–17:00". */
const dateText = (value: string): string =>
  value
    .replaceAll("T", " ")
    .replace(/\/(\d{2}:\d{2})$/, "–$1")
    .replace("/", " → ")

/** What a cell says. `titleOf` names linked objects. */
export const propertyValueText = (
  { properties }: Pick<ObjectRecord, "properties">,
  property: PropertyDefinition,
  language: Language,
  titleOf: (id: string) => string = String,
): string => {
  const value = properties[property.id]
  switch (kindInfo(property.kind).value) {
    case "options": {
      const options = selectedOptions(properties, property)
      return joinItems(
        options.map(option => optionWords(option, language)),
        language,
      )
    }
    case "objects":
      return joinItems(linkedIdsOf(properties, property).map(titleOf), language)
    case "boolean":
      return value === true ? "✓" : ""
    case "number":
      return typeof value === "number" ? numberText(value, property, language) : ""
    case "date":
      return dateText(textOf(value))
    case "text":
      return textOf(value)
    // Have views of their own, or belong to the object itself.
    case "list":
    case "iteration":
    case "objectField":
      return ""
  }
}
