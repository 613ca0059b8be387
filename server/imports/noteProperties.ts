/**
 * Reads properties from the fields of an imported note. If the field "type" names an existing type, values
 * that fit become properties. All other fields stay readable above the text.
 */

import { readUsualDay } from "#exchange/foreignNotes/dayNames.ts"
import { listOf, type NoteFields, textsOf } from "#exchange/foreignNotes/noteFields.ts"
import { fieldNames } from "#exchange/library/noteHead.ts"
import { parseWikiLinkSyntax } from "#exchange/markdown/textScanners.ts"
import { formatDateValue, parseDateValue } from "#model/dates/dateValue.ts"
import { isDayString } from "#model/dates/dayMath.ts"
import { type Language, supportedLanguages } from "#model/i18n/languages.ts"
import { writingClasses } from "#model/objects/builtinClasses.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { classLabel, optionLabel, optionWords, propertyLabel } from "#model/objects/classLabels.ts"
import {
  kindInfo,
  type PropertyDefinition,
  type PropertyOption,
} from "#model/objects/propertyKinds.ts"
import { readNumber } from "#model/objects/writtenNumbers.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { spaceTypes } from "../store/spaceTypes.ts"
import type { ImportNames } from "./importNames.ts"
import { type NewOptions, optionMaker } from "./newOptions.ts"
import type { ReadStore } from "./readStore.ts"

export interface NoteProperties {
  /** Null if the note doesn't name a type. */
  readonly classId: string | null
  readonly properties: Readonly<Record<string, unknown>>
  /** The fields that didn't become properties. */
  readonly rest: NoteFields
}

interface NamedFile {
  readonly day: string | null
  readonly file: { readonly path: string }
  readonly fields?: NoteFields
}

/** Built-in names are known in every language. */
const keysOf = (label: (language: Language) => string): string[] =>
  supportedLanguages.map(({ code }) => titleKey(label(code)))

interface NoteType {
  readonly id: string
  /**
   * The properties by the names that people see. If two have the same name, it stands for the
   * property that has this name in exports.
   */
  readonly properties: ReadonlyMap<string, PropertyDefinition>
}

const noteType = (definition: ClassDefinition): NoteType => {
  const labels = definition.properties.flatMap(property =>
    keysOf(language => propertyLabel(property, language)).map(key => [key, property] as const),
  )
  const written = Array.from(
    fieldNames(definition),
    ([property, name]) => [titleKey(name), property] as const,
  )
  return { id: definition.id, properties: new Map([...labels, ...written]) }
}

const typesOf = (store: ReadStore, spaceId: string): ReadonlyMap<string, NoteType> => {
  const types = new Map<string, NoteType>()
  for (const definition of spaceTypes(store, spaceId).values()) {
    const { id, name, custom } = definition
    if (!custom && !(writingClasses as readonly string[]).includes(id)) continue
    const keys = custom ? [titleKey(name)] : keysOf(language => classLabel(id, language))
    const type = noteType(definition)
    for (const key of keys) types.set(key, type)
  }
  return types
}

/**
 * The titles in a text that consists of links. A text without links is a title itself. Null if there is
 * other text between the links.
 */
const linkedNames = (text: string): string[] | null => {
  const names: string[] = []
  let others = ""
  for (let at = 0; at < text.length; ) {
    const link = parseWikiLinkSyntax(text, at)
    if (link) names.push(link.title)
    else others += text[at]
    at += link?.length ?? 1
  }
  if (names.length === 0) return [text]
  return /[^\s,，]/.test(others) ? null : names
}

const optionIds = ({ options = [] }: PropertyDefinition, names: readonly string[]) => {
  const ids = names.map(name => {
    // Earlier exports wrote the full name of a level.
    const isNamed = (option: PropertyOption) =>
      [optionWords, optionLabel, ({ name }: PropertyOption) => name].some(label =>
        keysOf(language => label(option, language)).includes(titleKey(name)),
      )
    return options.find(isNamed)?.id
  })
  return ids.includes(undefined) ? undefined : [...new Set(ids)]
}

/**
 * Undefined if the number couldn't be stored exactly, or could be two. Programs always write decimals behind a
 * point.
 */
const numberOf = (text: string): number | undefined => {
  const read = readNumber(text)
  const number = typeof read === "number" ? read : read.sign === "." ? read.asDecimal : Number.NaN
  const isExact = (!/\s/.test(text) && Math.abs(number) < 1e15) || String(number) === text
  return isExact && Number.isFinite(number) ? number : undefined
}

const readDate = (text: string): string | undefined => {
  const usual = text.replace(/^(\S{10})[T ](\d\d:\d\d)(?::00)?$/, "$1T$2")
  const value = parseDateValue(usual)
  return value ? formatDateValue(value) : (readUsualDay(text) ?? undefined)
}

/** The value of a property. Undefined if the field doesn't fit completely. */
const readValue = (
  property: PropertyDefinition,
  lines: readonly string[],
  findNote: (name: string, classId?: string) => string | null,
): unknown => {
  const texts = textsOf(lines)
  if (!texts?.length) return undefined
  const text = texts.join(", ")
  const ifAllowed = (ids: readonly unknown[] | undefined) =>
    ids && ids.length > 1 && property.multiple === false ? undefined : ids
  const { value } = kindInfo(property.kind)
  switch (value) {
    case "number":
      return numberOf(text)
    case "boolean":
      return /^(?:true|false)$/i.test(text) ? text.toLowerCase() === "true" : undefined
    case "options":
      // The name of an option can contain a comma.
      return ifAllowed(optionIds(property, texts) ?? optionIds(property, listOf(lines)!))
    case "objects": {
      const names = listOf(lines)!.map(linkedNames)
      if (names.includes(null) || !ifAllowed(names.flat())) return undefined
      const ids = names.flat().map(name => findNote(name!, property.targetClassId))
      return ids.includes(null) ? undefined : [...new Set(ids)]
    }
    case "text":
    case "date":
      if (texts.some(each => linkedNames(each)?.[0] !== each)) return undefined
      return value === "date" ? readDate(text) : text
    case "iteration":
      return texts.every(isDayString) ? texts : undefined
    case "list":
    case "objectField":
      return undefined
    default:
      return value satisfies never
  }
}

/** Reads the properties of notes. `onLinked` gets the type that a property expects of a linked note. */
export const propertyReader = (
  store: ReadStore,
  spaceId: string,
  names: ImportNames,
  onLinked: (noteId: string, classId: string) => void,
) => {
  const types = typesOf(store, spaceId)
  const { made, withOptions } = optionMaker(spaceId)
  const readProperties = ({ day, file, fields = [] }: NamedFile): NoteProperties => {
    const named = fields.find(({ name }) => name.toLowerCase() === "type")
    const typeNames = (named && textsOf(named.lines)?.flatMap(linkedNames)) ?? []
    const type = typeNames.length === 1 ? types.get(titleKey(typeNames[0] ?? "")) : undefined
    if (!type || day !== null) return { classId: null, properties: {}, rest: fields }
    const properties: Record<string, unknown> = {}
    const rest = fields.filter(field => {
      if (field === named) return false
      const property = type.properties.get(titleKey(field.name))
      if (!property || property.id in properties) return true
      if (!field.lines.some(line => line.trim())) return false
      const chosen = withOptions(type.id, property, field.lines)
      const value = readValue(chosen, field.lines, (note, classId) => {
        const id = names.note(note, file.path, classId)
        if (id !== null && classId !== undefined) onLinked(id, classId)
        return id
      })
      if (value !== undefined) properties[property.id] = value
      return value === undefined
    })
    return { classId: type.id, properties, rest }
  }
  return { readProperties, newOptions: made as NewOptions }
}
