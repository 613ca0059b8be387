import { randomUUID } from "node:crypto"
import { isValueTooLong } from "#model/blocks/block.ts"
import { limits } from "#model/limits.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import { checkRowOp } from "./checkRowOp.ts"
import { keepRefusedValues } from "./conflicts.ts"
import type { Outcome, RejectReason } from "./uploadProtocol.ts"
import type { Upload } from "./uploadSession.ts"

const isLong = (value: unknown): boolean => typeof value === "string" && isValueTooLong(value)

const bytesOf = (value: unknown): number =>
  Buffer.byteLength(typeof value === "string" ? value : JSON.stringify(value ?? null))

export const isRowTooLong = (values: Readonly<Record<string, unknown>>): boolean =>
  Object.values(values).reduce<number>((sum, value) => sum + bytesOf(value), 0) > limits.row

const valuesOf = (op: unknown): Readonly<Record<string, unknown>> =>
  isRecord(op) && isRecord(op.data) ? op.data : {}

/**
 * The reason why a change is only recorded and not applied. `refused` comes from a device whose change was
 * refused even alone.
 */
export const refusalOf = (op: unknown): RejectReason | null => {
  if (Object.values(valuesOf(op)).some(isLong)) return "too_large"
  const refused = isRecord(op) ? op.refused : undefined
  return refused === "too_large" || refused === "server_error" ? refused : null
}

/** The values for the record of a refused change, as far as one row has room for them. */
const refusedData = (op: unknown): Readonly<Record<string, unknown>> => {
  const { __before, ...values } = valuesOf(op)
  const kept: Record<string, unknown> = {}
  // What was written counts more than what stood there before.
  for (const [name, value] of Object.entries({ ...values, __before })) {
    const isKept =
      value !== undefined && !isLong(value) && !isRowTooLong({ ...kept, [name]: value })
    if (isKept) kept[name] = value
  }
  return kept
}

/** The columns with what people write. */
const writtenColumns = ["content", "props", "title", "properties"]

/**
 * Divides the record of a large unit, which all devices download, into several ones. These only have the
 * changes of texts, and not the texts from before.
 */
function* inRecords(ops: readonly unknown[]): Steps<readonly (readonly unknown[])[]> {
  let all = 0
  for (const op of ops) {
    yield
    all += bytesOf(op)
    if (all > limits.value) break
  }
  if (all <= limits.value) return [ops]
  const records: unknown[][] = []
  let room = 0
  for (const op of ops) {
    yield
    const { __before: _, ...data } = refusedData(op)
    if (!isRecord(op) || !writtenColumns.some(column => column in data)) continue
    const kept = { op: op.op, table: op.table, id: op.id, data }
    const length = bytesOf(kept)
    if (length > room) {
      records.push([])
      room = limits.value
    }
    records.at(-1)!.push(kept)
    room -= length
  }
  return records.length > 0 ? records : [ops.slice(0, 1)]
}

/** Records refused changes, so that the user can still read what they may have written. */
export function* recordRefusals(
  upload: Upload,
  operationId: string,
  ops: readonly unknown[],
  outcomes: readonly Outcome[],
): Steps<void> {
  const { store, userId, now, spaces } = upload
  const record = (table: unknown, rowId: unknown, reason: string, payload: unknown) =>
    store.writeRow("rejected_changes", {
      id: randomUUID(),
      space_id: [...spaces][0] ?? null,
      user_id: userId,
      operation_id: operationId,
      table_name: typeof table === "string" ? table : "",
      row_id: typeof rowId === "string" ? rowId : null,
      payload: JSON.stringify(payload),
      reason,
      created_at: now,
    })
  const refused = outcomes.findIndex(({ status }) => status === "rejected")
  if (refused < 0) return
  if (upload.atomic) {
    for (const op of ops) {
      yield
      const sound = checkRowOp(op, 0)
      if (typeof sound !== "string") keepRefusedValues(store, upload.clientId, sound)
    }
    const first = ops[refused]
    const reason = outcomes.find(outcome => outcome.reason !== "atomic")?.reason ?? "atomic"
    for (const part of yield* inRecords(ops)) {
      yield
      record("atomic", isRecord(first) ? first.id : null, reason, { atomic: true, ops: part })
    }
    return
  }
  for (const [index, { status, reason = "server_error" }] of outcomes.entries()) {
    const op = ops[index]
    if (status !== "rejected") continue
    yield
    if (isRecord(op)) record(op.table, op.id, reason, { op: op.op, data: refusedData(op) })
    else record(null, null, reason, op)
  }
}
