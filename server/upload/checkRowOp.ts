import {
  type ColumnRule,
  type SyncedTable,
  type SyncedTableSpec,
  syncedTables,
} from "#exchange/syncedTables.ts"
import { limits } from "#model/limits.ts"
import { soundProperties } from "#model/objects/objectRecord.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { measureJson } from "../fairness/measureJson.ts"
import type { SqlValue } from "../store/buckets.ts"
import type { RejectReason } from "./uploadProtocol.ts"

/** The values of a row by the names of their columns. */
export type Values = Readonly<Record<string, SqlValue>>

/** A checked change of a row: devices may write its table and columns, and its values are valid. */
export interface RowOp {
  /** The index of the change in the upload. */
  readonly index: number
  readonly kind: "PUT" | "PATCH" | "DELETE"
  readonly table: SyncedTable
  readonly id: string
  /** All columns of a new row, the changed ones of an edit, none for a deletion. */
  readonly values: Values
  /** The values that the device had before, as far as it sent them. */
  readonly before: Values
  /**
   * The `version` of the row that the device had downloaded. The device's own edits don't raise it.
   * Negative if the edit was made without all edits of its own device in sight, or by a copy of a device.
   */
  readonly baseVersion: number
  /** For a change that a restored server gets back: the version that it had before the loss, if known. */
  readonly version: number
}

const mostIn = (table: SyncedTable): number =>
  table === "blocks"
    ? limits.valuesInLine
    : table === "object_classes"
      ? limits.valuesInType
      : limits.valuesInOthers

/** The value of a JSON text. Undefined if it isn't one, or if it has more values or levels than a row may have. */
export const readRowJson = (text: string, most = limits.valuesInLine): unknown => {
  if (text.length > limits.levels && !measureJson(most, limits.levels).add(Buffer.from(text)))
    return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/**
 * Whether a value may be stored. An invalid one would break queries on the server and on all devices that
 * get the row.
 */
const isSound = (
  { holds, optional }: ColumnRule,
  value: unknown,
  mostValues: number,
): value is SqlValue => {
  if (value === null || value === undefined) return optional === true
  if (typeof value !== "string") return false
  if (holds === "text") return true
  if (holds === "time") return !Number.isNaN(Date.parse(value))
  const json = readRowJson(value, mostValues)
  if (json === undefined) return false
  if (holds === "json") return true
  return holds === "list" ? Array.isArray(json) && json.every(isRecord) : isRecord(json)
}

/** Repairs properties. Valid ones keep their text, since a different text would count as an edit. */
const withSoundValues = (properties: string): string => {
  const stored = JSON.parse(properties)
  const sound = soundProperties(stored)
  return sound === stored ? properties : JSON.stringify(sound)
}

type Rules = Readonly<Record<string, ColumnRule>>

/** The valid ones among the values that the device says it had before. */
const soundBefore = (before: unknown, rules: Rules, mostValues: number): Values =>
  isRecord(before)
    ? Object.fromEntries(
        Object.entries(rules).flatMap(([column, rule]) => {
          const value = before[column]
          return isSound(rule, value, mostValues) && value !== undefined ? [[column, value]] : []
        }),
      )
    : {}

/** Devices use UUIDs. SQLite would store some other texts differently and not find the row again. */
const isSoundId = (id: unknown): id is string =>
  typeof id === "string" && /^[\x20-\x7e]{1,200}$/.test(id)

export const checkRowOp = (op: unknown, index: number): RowOp | RejectReason => {
  if (!isRecord(op) || !isSoundId(op.id)) return "server_error"
  if (typeof op.table !== "string" || !Object.hasOwn(syncedTables, op.table)) return "forbidden"
  const table = op.table as SyncedTable
  const mostValues = mostIn(table)
  const { columns, writable }: SyncedTableSpec = syncedTables[table]
  if (!writable) return "forbidden"
  const kind = op.op
  if (kind !== "PUT" && kind !== "PATCH" && kind !== "DELETE") return "server_error"
  const { base_version: baseVersion, __before: before, ...data } = isRecord(op.data) ? op.data : {}

  const values: Record<string, SqlValue> = {}
  if (kind !== "DELETE") {
    // Columns of a later version are left out: when the server goes back to this one, devices have them.
    if (columns.some(column => Object.hasOwn(data, column) && !Object.hasOwn(writable, column))) {
      return "forbidden"
    }
    for (const [column, rule] of Object.entries(writable)) {
      if (kind === "PATCH" && !Object.hasOwn(data, column)) continue
      const value = data[column]
      if (!isSound(rule, value, mostValues)) return "server_error"
      values[column] = column === "properties" ? withSoundValues(String(value)) : (value ?? null)
    }
  }
  return {
    index,
    kind,
    table,
    id: op.id,
    values,
    before: soundBefore(before, writable, mostValues),
    baseVersion: typeof baseVersion === "number" ? baseVersion : 0,
    version: typeof op.version === "number" ? op.version : 0,
  }
}
