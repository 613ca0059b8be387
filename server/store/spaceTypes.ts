import { type ClassRow, typesFromRows } from "#exchange/library/typesFromRows.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import type { Store } from "./openStore.ts"

/** The types of a space's notes by their ids, the built-in ones first. */
export const spaceTypes = (
  { db }: Pick<Store, "db">,
  spaceId: string,
): ReadonlyMap<string, ClassDefinition> =>
  typesFromRows(
    db
      .prepare<[string], ClassRow>(
        `SELECT class_id, definition FROM object_classes
         WHERE space_id = ? AND deleted_at IS NULL ORDER BY id`,
      )
      .all(spaceId),
  )
