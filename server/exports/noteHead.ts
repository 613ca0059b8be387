/** What stands before the text of an exported note: its type and properties, as other programs read them. */
import { classLabel, optionLabel, propertyLabel } from "#core/navigation/classLooks/classLabels.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import type { ObjectProperties } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { iterationDays, linkedIdsOf, selectedOptions } from "#model/objects/propertyValues.ts"

/**
 * Labels of classes, properties and options are all looked up in this language.
 */
const language = "en"

/** Words that mean themselves stand as they are, all else in quotes. */
const quoted = (text: string): string =>
  /^[\p{L}\d/](?:[\p{L}\d _./+()-]|:(?=\S)|,(?=\S))*$/u.test(text) &&
  !/^(?:true|false|yes|no|on|off|null|[\d.]+)$|\s$/i.test(text)
    ? text
    : JSON.stringify(text)

/**
 * A string goes on the property's own line, a list on the lines below it. Null, an empty string
 * and an empty list leave the property out.
 */
type Value = string | readonly string[] | null

/**
 * Anything but a list gives an empty one, and entries that aren't strings are dropped.
 */
const texts = (values: unknown): string[] =>
  Array.isArray(values) ? values.filter(value => typeof value === "string").map(quoted) : []

const valueOfProperty = (
  properties: ObjectProperties,
  property: PropertyDefinition,
  titleOf: (id: string) => string | undefined,
): Value => {
  const value = properties[property.id]
  // Links without a known title vanish, as `flatMap` flattens the empty list away. Being a
  // function, it looks titles up only for the kinds that need them.
  const titles = () => linkedIdsOf(properties, property).flatMap(id => titleOf(id) ?? [])
  switch (property.kind) {
    case "label": {
      const names = selectedOptions(properties, property).map(each => optionLabel(each, language))
      // Without a selected option the join gives an empty string, which `noteHead` leaves out.
      return property.multiple ? names.map(quoted) : names.map(quoted).join()
    }
    case "object":
      // Without the quotes, YAML would read the double brackets as a list within a list.
      return titles().map(title => `"[[${title}]]"`)
    case "tags":
      return titles().map(quoted)
    case "aliases":
      return texts(value)
    case "iteration":
      return iterationDays(properties)
    case "number":
    case "checkbox":
      // `false` and 0 become "false" and "0", which have a length, so `noteHead` writes them and
      // doesn't take them for missing.
      return typeof value === "number" || typeof value === "boolean" ? String(value) : null
    case "date":
      return typeof value === "string" ? value : null
    case "createdAt":
    case "lastUpdated":
      return null
    default:
      return typeof value === "string" && value.trim() ? quoted(value.trim()) : null
  }
}

/**
 * Tags and aliases keep these fixed keys, whatever their labels are.
 */
const nameOf = (property: PropertyDefinition): string =>
  property.kind === "tags" || property.kind === "aliases"
    ? property.kind
    : quoted(propertyLabel(property, language))

/** Empty for a note that has nothing to say about itself. */
export const noteHead = (
  classId: string,
  type: ClassDefinition | undefined,
  properties: ObjectProperties,
  titleOf: (id: string) => string | undefined,
): string => {
  // Without a type there is neither a name nor a property to go through, so the head stays empty.
  const name = type?.custom ? type.name : type && classLabel(classId, language)
  // A day's note goes by its date.
  const lines = name && classId !== classIds.dailyNote ? [`type: ${quoted(name)}`] : []
  for (const property of type?.properties ?? []) {
    const value = valueOfProperty(properties, property, titleOf)
    if (!value?.length) continue
    const name = nameOf(property)
    if (typeof value === "string") lines.push(`${name}: ${value}`)
    else lines.push(`${name}:`, ...value.map(item => `  - ${item}`))
  }
  return lines.length > 0 ? `---\n${lines.join("\n")}\n---\n\n` : ""
}
