/** A name can't be made longer than `limits.name`. One that has been longer stays, and so does all that goes with it. */
import { recordOf } from "#exchange/mergeRow.ts"
import type { SyncedTable } from "#exchange/syncedTables.ts"
import { limits } from "#model/limits.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { Values } from "./checkRowOp.ts"

const recordsIn = (value: unknown): readonly Readonly<Record<string, unknown>>[] =>
  Array.isArray(value) ? value.filter(isRecord) : []

/** The names in a row that are longer than allowed, by what they name. */
const longNames = (table: SyncedTable, row: Values): ReadonlyMap<unknown, string> => {
  const names: (readonly [unknown, unknown])[] = []
  const mayHave = (json: unknown) => typeof json === "string" && json.length > limits.name
  if (table === "objects" && row.class_id === classIds.tag) names.push(["", row.title])
  // The cells of large tables take a while to read, and have no name.
  if (table === "blocks" && row.kind !== "table" && mayHave(row.props)) {
    names.push(["", recordOf(row.props).name])
  }
  if (table === "object_classes" && mayHave(row.definition)) {
    const type = recordOf(row.definition)
    const properties = recordsIn(type.properties)
    const options = properties.flatMap(property => recordsIn(property.options))
    for (const { id = "", name } of [{ name: type.name }, ...properties, ...options]) {
      names.push([id, name])
    }
  }
  return new Map(
    names.flatMap(([id, name]) =>
      typeof name === "string" && name.length > limits.name ? [[id, name]] : [],
    ),
  )
}

/** The columns that have names, or decide whether they are any. */
const namingColumns = ["title", "class_id", "props", "kind", "definition"]

/** The first name that the change makes too long, or null. */
export const nameTooLong = (
  table: SyncedTable,
  row: Values | undefined,
  change: Values,
): string | null => {
  if (!namingColumns.some(column => column in change)) return null
  const next = longNames(table, { ...row, ...change })
  if (next.size === 0) return null
  const before = row ? longNames(table, row) : new Map<unknown, string>()
  for (const [id, name] of next) if (name.length > (before.get(id)?.length ?? 0)) return name
  return null
}
