import type { SyncedTable, SyncedTableSpec } from "#exchange/syncedTables.ts"

/**
 * Triggers that turn every local write into a queued row operation. They run inside the writer's
 * transaction, so a row and its operation are kept or lost together.
 */

/** The sync client writes downloaded rows itself; those must never be uploaded again. */
const localWrite = "NOT powersync_in_sync_operation()"

const changed = (column: string) => `NEW.${column} IS NOT OLD.${column}`

const anyOf = (conditions: readonly string[]) => `(${conditions.join(" OR ")})`

type Member = {
  readonly name: string
  readonly value: string
  /** Without a condition the member is always there. */
  readonly when?: string
}

/**
 * An SQL expression for a JSON object. A member whose condition fails is built as null and then
 * removed, so that an unchanged long text is never encoded. Merging two objects would not do:
 * `json_patch` drops nulls, and null is a value here.
 */
const objectExpression = (members: readonly Member[]) => {
  const all = members
    .map(({ name, value, when }) => `'${name}', ${when ? `iif(${when}, ${value}, NULL)` : value}`)
    .join(", ")
  const dropped = members.flatMap(({ name, when }) =>
    // A path that doesn't exist removes nothing.
    when ? [`iif(${when}, '$._', '$.${name}')`] : [],
  )
  return dropped.length
    ? `json_remove(json_object(${all}), ${dropped.join(", ")})`
    : `json_object(${all})`
}

/** The old values that the server compares with its own to find edits made elsewhere. */
const previousValuesJson = (spec: SyncedTableSpec, operation: "update" | "delete") =>
  objectExpression(
    (spec.writable ?? []).map(name => ({
      name,
      value: `OLD.${name}`,
      ...(operation === "update" && spec.large?.includes(name) ? { when: changed(name) } : {}),
    })),
  )

const versionMembers = (spec: SyncedTableSpec, operation: "update" | "delete"): Member[] =>
  spec.versioned
    ? [
        { name: "base_version", value: "OLD.version" },
        { name: "__before", value: previousValuesJson(spec, operation) },
      ]
    : []

export const buildCrudTriggers = (table: SyncedTable, spec: SyncedTableSpec): string[] => {
  const { writable, versioned, insertOnly, always = [] } = spec
  if (!writable) return []

  const trigger = (suffix: string, event: string, when: string, op: string, data: string) =>
    `CREATE TRIGGER IF NOT EXISTS ${table}_crud_${suffix} AFTER ${event} ON ${table}
    FOR EACH ROW WHEN ${when}
    BEGIN
      INSERT INTO powersync_crud (op, id, type, data)
      VALUES ('${op}', ${op === "PUT" ? "NEW" : "OLD"}.id, '${table}', ${data});
    END`

  const inserted = writable.map(name => ({ name, value: `NEW.${name}` }))
  const updated = [
    ...versionMembers(spec, "update"),
    ...writable.map(name => ({
      name,
      value: `NEW.${name}`,
      ...(always.includes(name) ? {} : { when: changed(name) }),
    })),
  ]

  const statements = [trigger("i", "INSERT", localWrite, "PUT", objectExpression(inserted))]
  if (!insertOnly) {
    // Replaced on every run, so that an old file takes over a new definition.
    if (versioned) statements.push(`DROP TRIGGER IF EXISTS ${table}_crud_u`)
    const differs = `${localWrite} AND ${anyOf(writable.map(changed))}`
    statements.push(
      trigger("u", `UPDATE OF ${writable.join(", ")}`, differs, "PATCH", objectExpression(updated)),
    )
  }
  if (versioned) statements.push(`DROP TRIGGER IF EXISTS ${table}_crud_d`)
  const deleted = objectExpression(versionMembers(spec, "delete"))
  statements.push(trigger("d", "DELETE", localWrite, "DELETE", deleted))
  return statements
}
