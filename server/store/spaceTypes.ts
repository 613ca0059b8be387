import { type ClassRow, typesFromRows } from "#exchange/library/typesFromRows.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import type { Store } from "./openStore.ts"

/** The rows are read one by one, since each can be long. */
function* readRows({ db }: Pick<Store, "db">, condition: string, ...values: readonly string[]) {
  const ids = db
    .prepare<string[], string>(
      `SELECT id FROM object_classes WHERE ${condition} AND deleted_at IS NULL ORDER BY id`,
    )
    .pluck()
    .all(...values)
  const row = db.prepare<[string], ClassRow>(
    "SELECT class_id, definition FROM object_classes WHERE id = ?",
  )
  for (const id of ids) yield row.get(id)!
}

/** The types of a space's notes by their ids, the built-in ones first. */
export const spaceTypes = (
  store: Pick<Store, "db">,
  spaceId: string,
): ReadonlyMap<string, ClassDefinition> => typesFromRows(readRows(store, "space_id = ?", spaceId))

export const spaceType = (
  store: Pick<Store, "db">,
  spaceId: string,
  classId: string,
): ClassDefinition | undefined => {
  // Of a second row for the same type nothing counts.
  for (const row of readRows(store, "space_id = ? AND class_id = ?", spaceId, classId)) {
    const type = typesFromRows([row]).get(classId)
    if (type) return type
  }
  return typesFromRows([]).get(classId)
}
