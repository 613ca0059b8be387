import { mergeRow, sameStored } from "#exchange/mergeRow.ts"
import { type SyncedTable, type WritableTable, writableColumns } from "#exchange/syncedTables.ts"
import { isBuiltinClassId } from "#model/objects/builtinClasses.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import { redirectTarget } from "../links/redirects.ts"
import { type Row, tableRules } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import type { RowOp, Values } from "./checkRowOp.ts"
import { emptyRow } from "./rowDraft.ts"
import { applied, type Outcome, type RejectReason, rejected, unchanged } from "./uploadProtocol.ts"
import {
  isObjectThere,
  isRowThere,
  repeatsTooMuch,
  requireKnown,
  type Upload,
} from "./uploadSession.ts"

/** The rules for a table other than `objects` and `blocks`. */
interface PlainRule {
  /** Columns that name one thing per owner. A second row for it changes the first. */
  readonly unique?: readonly string[]
  readonly accepts?: readonly RowOp["kind"][]
  /** Returns a reason against the change, or null. */
  readonly problem?: (upload: Upload, op: RowOp, row: Row | undefined) => RejectReason | null
}

const isClassInUse = perStore(({ db }) =>
  db
    .prepare<[string, string], number>(
      "SELECT 1 FROM objects WHERE space_id = ? AND class_id = ? AND purged_at IS NULL LIMIT 1",
    )
    .pluck(),
)

type PlainTable = Exclude<WritableTable, "objects" | "blocks">

const plainRules: Readonly<Record<PlainTable, PlainRule>> = {
  object_classes: {
    unique: ["class_id"],
    // Another device has edited the class or made an object of it, which would lose its properties.
    problem: ({ store }, { kind, before }, row) =>
      kind === "DELETE" &&
      isRowThere(row) &&
      (!sameStored(row.definition, before.definition) ||
        isClassInUse(store).get(String(row.space_id), String(row.class_id)) !== undefined)
        ? "edited_elsewhere"
        : null,
  },
  space_settings: { unique: ["key", "item"] },
  user_settings: { unique: ["key", "item"] },
  user_guides: {},
  task_log: { accepts: ["PUT", "DELETE"] },
  rejected_changes: { accepts: ["PATCH"] },
  object_redirects: {
    problem: ({ rows, returns }, { kind, id, values, before }, row) => {
      const { target_id: target } = { ...before, ...values }
      if (kind === "DELETE" || typeof target !== "string") return null
      // Nobody may redirect another account's note, not even before it exists.
      if (!rows.read("objects", id)) return "object_not_found"
      // Another device has merged the note into a different one.
      if (kind === "PUT" && isRowThere(row) && row.target_id !== target) return "edited_elsewhere"
      if (redirectTarget(rows, target) === id) return "cycle"
      // What a restored server gets back may say only later that the target was merged, too.
      if (returns || isObjectThere(rows.read("objects", target))) return null
      return "object_not_found"
    },
  },
}

const idsByName = perStore((store: Store) => {
  const prepare = (table: SyncedTable, unique: readonly string[]) =>
    store.db
      .prepare<unknown[], string>(
        `SELECT id FROM ${table} WHERE ${tableRules[table].owner![1]} = ?
         ${unique.map(column => `AND ${column} IS ?`).join(" ")} AND deleted_at IS NULL
         ORDER BY id`,
      )
      .pluck()
  return new Map(
    Object.entries(plainRules).flatMap(([table, { unique }]) =>
      unique ? [[table, prepare(table as SyncedTable, unique)] as const] : [],
    ),
  )
})

/** The row with this id, or the one of another device for the same setting or class. */
const findRow = (upload: Upload, op: RowOp, rule: PlainRule, owner: string): Row | undefined => {
  const { rows, store } = upload
  const own = rows.read(op.table, op.id)
  if (isRowThere(own) || !rule.unique) return own
  const named: Values = { ...own, ...op.before, ...op.values }
  const names = rule.unique.map(column => named[column] ?? null)
  const isNamesake = (row: Row | undefined): row is Row =>
    isRowThere(row) && rule.unique!.every((column, index) => (row[column] ?? null) === names[index])
  const statement = idsByName(store).get(op.table)!
  // One after the other, since an account can have a million rows of one name.
  for (const id of statement.iterate(owner, ...names)) {
    const row = rows.read(op.table, id)
    if (isNamesake(row)) return row
  }
  const drafted = upload.createdByName.get(JSON.stringify([op.table, owner, ...names]))
  const row = drafted === undefined ? undefined : rows.read(op.table, drafted)
  return isNamesake(row) ? row : own
}

const rememberName = (
  upload: Upload,
  table: SyncedTable,
  rule: PlainRule,
  owner: string,
  row: Row,
) => {
  if (!rule.unique) return
  const names = rule.unique.map(column => row[column] ?? null)
  upload.createdByName.set(JSON.stringify([table, owner, ...names]), row.id)
}

export const applyPlainOp = (upload: Upload, op: RowOp): Outcome => {
  const rule = plainRules[op.table as PlainTable]
  const accepts = rule.accepts ?? ["PUT", "PATCH", "DELETE"]
  if (!accepts.includes(op.kind)) return rejected("forbidden")
  const { rows, userId, spaces } = upload
  const [ownedBy, ownerColumn] = tableRules[op.table].owner!
  // A change of a deleted row may not name its space.
  const spaceId =
    op.values.space_id ?? op.before.space_id ?? rows.read(op.table, op.id)?.space_id ?? undefined
  const owner = ownedBy === "user" ? userId : String(spaceId ?? "")
  if (spaceId !== undefined && !spaces.has(String(spaceId))) return rejected("forbidden_space")
  const row = findRow(upload, op, rule, owner)
  if (repeatsTooMuch(upload, row)) return rejected("server_error")
  const problem = rule.problem?.(upload, op, row)
  if (problem) return rejected(problem)

  if (op.kind === "DELETE") {
    if (!isRowThere(row)) return unchanged
    requireKnown(upload, op, row)
    rows.write(op.table, { ...row, deleted_at: upload.now })
    return applied
  }
  if (!isRowThere(row)) {
    if (!accepts.includes("PUT")) return unchanged
    // The row was changed here and deleted on another device. The change counts, and the device's earlier
    // values complete the row.
    const values: Values = { ...row, ...op.before, ...op.values }
    const isWhole = writableColumns(op.table).every(column => values[column] !== undefined)
    if (!isWhole || (op.kind === "PATCH" && upload.atomic)) return rejected("not_found")
    const created = {
      ...emptyRow(op.table, op.id),
      ...values,
      id: op.id,
      [ownerColumn]: owner,
      deleted_at: null,
    }
    rows.write(op.table, created)
    rememberName(upload, op.table, rule, owner, created)
    return applied
  }
  // Earlier settings aren't listed anywhere, so the later one counts.
  const { row: next } = mergeRow<Row>(op.before, row, { ...row, ...op.values })
  if (Object.keys(op.values).every(column => sameStored(row[column], next[column])))
    return unchanged
  if (upload.atomic && op.kind === "PUT") return rejected("edited_elsewhere")
  requireKnown(upload, op, row)
  rows.write(op.table, next)
  return applied
}

const deletedClass = perStore(({ db }) =>
  db
    .prepare<[string, string, string, string], string>(
      `SELECT id FROM object_classes WHERE space_id = ? AND class_id = ? AND NOT EXISTS (
         SELECT 1 FROM object_classes WHERE space_id = ? AND class_id = ? AND deleted_at IS NULL
       ) ORDER BY version DESC LIMIT 1`,
    )
    .pluck(),
)

/**
 * Restores the definition of a deleted class when an object of it arrives or comes back. Without it the
 * object's properties couldn't be read.
 */
export function* reviveClasses({ rows, store }: Upload): Steps<void> {
  const seen = new Set<string>()
  for (const { before, after } of rows.changes("objects")) {
    yield
    const classId = String(after.class_id)
    const wasThere = isObjectThere(before) && before.class_id === classId
    if (wasThere || !isObjectThere(after) || isBuiltinClassId(classId) || seen.has(classId))
      continue
    seen.add(classId)
    const spaceId = String(after.space_id)
    const id = deletedClass(store).get(spaceId, classId, spaceId, classId)
    const row = id === undefined ? undefined : rows.read("object_classes", id)
    // The upload itself may have written the row already.
    if (row && row === rows.readStored("object_classes", row.id)) {
      rows.write("object_classes", { ...row, deleted_at: null }, "server")
    }
  }
}
