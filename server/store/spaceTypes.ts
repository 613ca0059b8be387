import { type ClassRow, typesFromRows } from "#exchange/library/typesFromRows.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import type { Store } from "./openStore.ts"

const readTypes = ({ db }: Pick<Store, "db">, condition: string, ...values: readonly string[]) =>
  typesFromRows(
    db
      .prepare<string[], ClassRow>(
        `SELECT class_id, definition FROM object_classes
         WHERE ${condition} AND deleted_at IS NULL ORDER BY id`,
      )
      .all(...values),
  )

/** The types of a space's notes by their ids, the built-in ones first. */
export const spaceTypes = (
  store: Pick<Store, "db">,
  spaceId: string,
): ReadonlyMap<string, ClassDefinition> => readTypes(store, "space_id = ?", spaceId)

export const spaceType = (
  store: Pick<Store, "db">,
  spaceId: string,
  classId: string,
): ClassDefinition | undefined =>
  readTypes(store, "space_id = ? AND class_id = ?", spaceId, classId).get(classId)
