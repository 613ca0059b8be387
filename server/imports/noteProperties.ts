/**
 * What a note says about itself in its first lines. When its "type" names a type of the user's, the
 * values become properties as far as they fit; the rest stays readable above the text.
 */
import { classLabel, optionLabel, propertyLabel } from "#core/navigation/classLooks/classLabels.ts"
import { isDayString } from "#model/dates/dayMath.ts"
import { type Language, supportedLanguages } from "#model/i18n/languages.ts"
import { writingClasses } from "#model/objects/builtinClasses.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import {
  kindInfo,
  type PropertyDefinition,
  type PropertyOption,
} from "#model/objects/propertyKinds.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { spaceTypes } from "../store/spaceTypes.ts"
import { readUsualDay } from "./dayNames.ts"
import type { ImportNames } from "./importNames.ts"
import { listOf, type NoteFields, noFields, unquote } from "./noteFields.ts"
import type { ReadStore } from "./readStore.ts"

export interface NoteProperties {
  /** Null for a note that doesn't say. */
  readonly classId: string | null
  readonly properties: Readonly<Record<string, unknown>>
  /** What has no place among the properties. */
  readonly rest: NoteFields
}

interface NamedFile {
  readonly day: string | null
  readonly file: { readonly path: string }
  readonly fields?: NoteFields
}

/** A built-in thing goes by its name in every language. */
const keysOf = (label: (language: Language) => string): string[] =>
  supportedLanguages.map(({ code }) => titleKey(label(code)))

interface NoteType {
  readonly id: string
  /** By the names that people know them by. */
  readonly properties: ReadonlyMap<string, PropertyDefinition>
}

const noteType = ({ id, properties }: ClassDefinition): NoteType => ({
  id,
  properties: new Map(
    properties.flatMap(property =>
      keysOf(language => propertyLabel(property, language)).map(key => [key, property] as const),
    ),
  ),
})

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

const wikiLink = /\[\[([^[\]|\n]+)(?:\|[^[\]\n]*)?\]\]/g

const optionIds = ({ options = [] }: PropertyDefinition, names: readonly string[]) => {
  const ids = names.map(name => {
    const isNamed = (option: PropertyOption) =>
      keysOf(language => optionLabel(option, language)).includes(titleKey(name))
    return options.find(isNamed)?.id
  })
  return ids.includes(undefined) ? undefined : ids
}

/** Undefined for what doesn't fit, or only in part. */
const readValue = (
  property: PropertyDefinition,
  lines: readonly string[],
  findNote: (name: string, classId?: string) => string | null,
): unknown => {
  if (lines.slice(1).some(line => line.trim() && !/^\s*-\s/.test(line))) return undefined
  const whole = lines.join("\n")
  const links = Array.from(whole.matchAll(wikiLink), ([, name]) => name!.trim())
  const isMixed = links.length > 0 && /[^\s,，"'[\]-]/.test(whole.replace(wikiLink, ""))
  const values = links.length > 0 ? links : listOf(lines)
  const text = lines.length > 1 ? values.join(", ") : unquote(whole)
  if (!text || isMixed || (values.length > 1 && property.multiple === false)) return undefined
  switch (kindInfo(property.kind).value) {
    case "number":
      return Number.isFinite(Number(text)) ? Number(text) : undefined
    case "boolean":
      return /^(?:true|false)$/i.test(text) ? text.toLowerCase() === "true" : undefined
    case "options":
      return optionIds(property, values)
    case "objects": {
      const ids = values.map(name => findNote(name, property.targetClassId))
      return ids.includes(null) ? undefined : [...new Set(ids)]
    }
    case "text":
      if (links.length > 0) return undefined
      return property.kind === "date" ? (readUsualDay(text) ?? undefined) : text
    case "iteration":
      return values.every(isDayString) ? values : undefined
    default:
      return undefined
  }
}

/** `onLinked` hears which type a property expects of the note that it points at. */
export const propertyReader = (
  store: ReadStore,
  spaceId: string,
  names: ImportNames,
  onLinked: (noteId: string, classId: string) => void,
) => {
  const types = typesOf(store, spaceId)
  return ({ day, file, fields = noFields }: NamedFile): NoteProperties => {
    const named = [...fields].find(([name]) => name.toLowerCase() === "type")
    const typeName = unquote(named?.[1].join("") ?? "").replace(wikiLink, "$1")
    const type = types.get(titleKey(typeName))
    if (!type || day !== null) return { classId: null, properties: {}, rest: fields }
    const properties: Record<string, unknown> = {}
    const rest = new Map(fields)
    rest.delete(named![0])
    for (const [name, lines] of fields) {
      const property = type.properties.get(titleKey(name))
      if (!property || property.id in properties) continue
      const value = readValue(property, lines, (note, classId) => {
        const id = names.note(note, file.path, classId)
        if (id !== null && classId !== undefined) onLinked(id, classId)
        return id
      })
      if (value === undefined) continue
      properties[property.id] = value
      rest.delete(name)
    }
    return { classId: type.id, properties, rest }
  }
}
