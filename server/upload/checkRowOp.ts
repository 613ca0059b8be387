import { type SyncedTable, type SyncedTableSpec, syncedTables } from "#exchange/syncedTables.ts"
import { soundProperties } from "#model/objects/objectRecord.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { measureJson } from "../fairness/fairShares.ts"
import type { SqlValue } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import type { RejectReason } from "./uploadProtocol.ts"

/** Values by column. */
export type Values = Readonly<Record<string, SqlValue>>

/** One change of a row, known to name a table and columns that devices write, with sound values. */
export interface RowOp {
  /** Its place in the upload. */
  readonly index: number
  readonly kind: "PUT" | "PATCH" | "DELETE"
  readonly table: SyncedTable
  readonly id: string
  /** All columns of a new row, the changed ones of an update, none of a delete. */
  readonly values: Values
  /** What the device had before, as far as it says. */
  readonly before: Values
  /**
   * The `version` that the device had downloaded, which its own edits don't raise. Negative when the
   * page that made the edit didn't even know of all that the device itself had written.
   */
  readonly baseVersion: number
}

interface ColumnRule {
  readonly holds: "text" | "time" | "list" | "record" | "json"
  readonly optional?: true
}

const optionalTime: ColumnRule = { holds: "time", optional: true }

/** Columns that hold more than a text that must be there. */
const columnRules: Readonly<Record<string, ColumnRule>> = {
  parent_id: { holds: "text", optional: true },
  part: { holds: "text", optional: true },
  kind: { holds: "text", optional: true },
  item: { holds: "text", optional: true },
  content: { holds: "list" },
  props: { holds: "record", optional: true },
  properties: { holds: "record" },
  definition: { holds: "record" },
  value: { holds: "json" },
  steps: { holds: "record", optional: true },
  at: { holds: "time" },
  deleted_at: optionalTime,
  resolved_at: optionalTime,
  seen_at: optionalTime,
  started_at: optionalTime,
  dismissed_at: optionalTime,
}

const text: ColumnRule = { holds: "text" }

/** Whether SQLite reads a text as JSON. It gives up on a nesting that JavaScript still takes. */
export type JsonTest = (text: string) => boolean

/** Of one row. A table of the largest size or a long text in many colours has some thousand. */
const mostValues = 500_000

export const createJsonTest = ({ db }: Pick<Store, "db">): JsonTest => {
  const isValid = db.prepare<[string], number>("SELECT json_valid(?)").pluck()
  return text =>
    (text.length < mostValues || measureJson(mostValues, Infinity).add(Buffer.from(text))) &&
    isValid.get(text) === 1
}

/** One unsound value would break the queries of the server and of every device that the row reaches. */
const isSound = (column: string, value: unknown, isJson: JsonTest): value is SqlValue => {
  const { holds, optional } = columnRules[column] ?? text
  if (value === null || value === undefined) return optional === true
  if (typeof value !== "string") return false
  if (holds === "text") return true
  if (holds === "time") return !Number.isNaN(Date.parse(value))
  if (!isJson(value)) return false
  const json: unknown = JSON.parse(value)
  if (holds === "json") return true
  return holds === "list" ? Array.isArray(json) && json.every(isRecord) : isRecord(json)
}

/** The device's own text where nothing is wrong: one that comes back different counts as an edit. */
const withSoundValues = (properties: string): string => {
  const stored = JSON.parse(properties)
  const sound = soundProperties(stored)
  return sound === stored ? properties : JSON.stringify(sound)
}

/** What the device says it had, as far as it may have written that. */
const soundBefore = (before: unknown, writable: readonly string[], isJson: JsonTest): Values =>
  isRecord(before)
    ? Object.fromEntries(
        writable.flatMap(column => {
          const value = before[column]
          return isSound(column, value, isJson) && value !== undefined ? [[column, value]] : []
        }),
      )
    : {}

/** Devices make UUIDs. What SQLite would store as something else is never found again. */
const isSoundId = (id: unknown): id is string =>
  typeof id === "string" && /^[\x20-\x7e]{1,200}$/.test(id)

export const checkRowOp = (op: unknown, index: number, isJson: JsonTest): RowOp | RejectReason => {
  if (!isRecord(op) || !isSoundId(op.id)) return "server_error"
  if (typeof op.table !== "string" || !Object.hasOwn(syncedTables, op.table)) return "forbidden"
  const table = op.table as SyncedTable
  const { writable }: SyncedTableSpec = syncedTables[table]
  if (!writable) return "forbidden"
  const kind = op.op
  if (kind !== "PUT" && kind !== "PATCH" && kind !== "DELETE") return "server_error"
  const { base_version: baseVersion, __before: before, ...data } = isRecord(op.data) ? op.data : {}

  const values: Record<string, SqlValue> = {}
  if (kind !== "DELETE") {
    if (Object.keys(data).some(column => !writable.includes(column))) return "forbidden"
    for (const column of writable) {
      if (kind === "PATCH" && !Object.hasOwn(data, column)) continue
      const value = data[column]
      if (!isSound(column, value, isJson)) return "server_error"
      values[column] = column === "properties" ? withSoundValues(String(value)) : (value ?? null)
    }
  }
  return {
    index,
    kind,
    table,
    id: op.id,
    values,
    before: soundBefore(before, writable, isJson),
    baseVersion: typeof baseVersion === "number" ? baseVersion : 0,
  }
}
