/** Writes the head of an exported note: its type and properties as YAML, which other programs read. */
import { type TitleOf, wikiLinkMarkup } from "#model/content/contentText.ts"
import { parseDateValue } from "#model/dates/dateValue.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { classLabel, optionWords, propertyLabel } from "#model/objects/classLabels.ts"
import type { ObjectProperties } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { iterationDays, linkedIdsOf, selectedOptions } from "#model/objects/propertyValues.ts"
import { titleKey, uniqueTitle } from "#model/titles/titleKeys.ts"
import { textsIn } from "#shared/lib/textOf.ts"

const language = "en"

/** Quotes a text for YAML unless it can only be read as this text. */
const quoted = (text: string): string =>
  /^[\p{L}\d/](?:[\p{L}\d _./+()-]|:(?=\S))*$/u.test(text) &&
  !/^(?:true|false|yes|no|on|off|null|[yn]|\d[\d\s.:_+a-ftxz-]*)$|\s$/i.test(text)
    ? text
    : JSON.stringify(text)

type Value = string | readonly string[] | null

const valueOfProperty = (
  properties: ObjectProperties,
  property: PropertyDefinition,
  titleOf: TitleOf,
  linkTo: (id: string) => string,
  createdAt: string | null,
): Value => {
  const value = properties[property.id]
  const linked = () => linkedIdsOf(properties, property).filter(id => titleOf(id) !== undefined)
  switch (property.kind) {
    case "label": {
      const names = selectedOptions(properties, property).map(each => optionWords(each, language))
      return property.multiple ? names.map(quoted) : names.map(quoted).join()
    }
    case "object":
      return linked().map(id => JSON.stringify(linkTo(id)))
    case "tags":
      return linked().map(id => quoted(titleOf(id)!))
    case "aliases":
      return textsIn(value).map(quoted)
    case "iteration":
      return iterationDays(properties)
    case "number":
    case "checkbox":
      return typeof value === "number" || typeof value === "boolean" ? String(value) : null
    case "date":
      if (typeof value !== "string") return null
      return parseDateValue(value) ? value : quoted(value)
    case "createdAt":
      return createdAt
    // The file's time says it.
    case "lastUpdated":
      return null
    case "text":
    case "url":
    case "description":
      return typeof value === "string" && value.trim() ? quoted(value.trim()) : null
  }
}

/** Field names that have a meaning in other programs, with or without capitals. */
const reserved = ["type", "title", "alias", "aliases", "tag", "tags"]

/** The field name of each property. Properties with the same label get different names. */
export const fieldNames = ({ properties }: ClassDefinition): Map<PropertyDefinition, string> => {
  const taken = new Set(reserved)
  const nameOf = (property: PropertyDefinition): string => {
    if (property.kind === "tags" || property.kind === "aliases") return property.kind
    const label = propertyLabel(property, language)
    const name = uniqueTitle(label, each => taken.has(titleKey(each)))
    taken.add(titleKey(name))
    return name
  }
  return new Map(properties.map(property => [property, nameOf(property)]))
}

/**
 * The head of a note, or an empty text if there is nothing to say. `linkTo` writes links to other notes.
 */
export const noteHead = (
  classId: string,
  type: ClassDefinition | undefined,
  properties: ObjectProperties,
  titleOf: TitleOf,
  linkTo = (id: string) => wikiLinkMarkup({ id }, titleOf),
  createdAt: string | null = null,
): string => {
  const name = type?.custom ? type.name : type && classLabel(classId, language)
  // The title of a daily note, its date, already says what it is.
  const lines = name && classId !== classIds.dailyNote ? [`type: ${quoted(name)}`] : []
  for (const [property, field] of type ? fieldNames(type) : []) {
    const value = valueOfProperty(properties, property, titleOf, linkTo, createdAt)
    if (!value?.length) continue
    if (typeof value === "string") lines.push(`${quoted(field)}: ${value}`)
    else lines.push(`${quoted(field)}:`, ...value.map(item => `  - ${item}`))
  }
  return lines.length > 0 ? `---\n${lines.join("\n")}\n---\n\n` : ""
}
