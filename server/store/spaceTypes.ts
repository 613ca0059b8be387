import {
  builtinClasses,
  type ClassDefinition,
  newCustomClass,
  parseClassDefinition,
} from "#model/objects/classDefinitions.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import type { Store } from "./openStore.ts"

/** The types of a space's notes by their ids, the built-in ones first. */
export const spaceTypes = (
  { db }: Pick<Store, "db">,
  spaceId: string,
): ReadonlyMap<string, ClassDefinition> => {
  const types = new Map(builtinClasses)
  const rows = db
    .prepare<[string], { class_id: string; definition: string }>(
      `SELECT class_id, definition FROM object_classes
       WHERE space_id = ? AND deleted_at IS NULL ORDER BY id`,
    )
    .all(spaceId)
  for (const { class_id: id, definition } of rows) {
    const type = parseClassDefinition(parseJsonText(definition), newCustomClass(id, "", 0))
    if (type.name && !types.has(id)) types.set(id, type)
  }
  return types
}
