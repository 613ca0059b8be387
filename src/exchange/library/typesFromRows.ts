/*
 * Adds the types stored in rows to a copy of the built-in map.
 */
import {
  builtinClasses,
  type ClassDefinition,
  newCustomClass,
  parseClassDefinition,
} from "#model/objects/classDefinitions.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"

export interface ClassRow {
  readonly class_id: string
  readonly definition: string
}

/** The types of a space's notes by their ids, the built-in ones first. */
export const typesFromRows = (rows: Iterable<ClassRow>): ReadonlyMap<string, ClassDefinition> => {
  const types = new Map(builtinClasses)
  for (const { class_id: id, definition } of rows) {
    // The first type of an id stays, so no row can replace a built-in one.
    if (types.has(id)) continue
    const type = parseClassDefinition(parseJsonText(definition), newCustomClass(id, "", 0))
    // A nameless type is left out, and a later row may still fill its id.
    if (type.name) types.set(id, type)
  }
  return types
}
