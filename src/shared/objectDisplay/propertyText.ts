/** Converts values of properties to text, for cells and read-only lines. */
import { formatInTimeZone } from "#model/dates/dayLabels.ts"
import type { Language } from "#model/i18n/languages.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { optionWords } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { kindInfo, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { linkedIdsOf, selectedOptions } from "#model/objects/propertyValues.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { numberText } from "./numberText.ts"

/** Removes the scheme, and the middle of a long address. */
export const shortenUrl = (url: string, max = 44): string => {
  const address = url.replace(/^https?:\/\//i, "")
  if (address.length <= max) return address
  const head = Math.floor(max / 2)
  return `${address.slice(0, head)}…${address.slice(head + 1 - max)}`
}

export const formatDateTime = (time: number, language: Language): string =>
  formatInTimeZone(time, { dateStyle: "medium", timeStyle: "short" }, language)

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
      return typeof value === "number" ? numberText(value, property) : ""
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
