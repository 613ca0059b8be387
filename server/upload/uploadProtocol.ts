import { isRecord } from "#shared/lib/isRecord.ts"
import type { Row } from "../store/buckets.ts"

/** What a device sends: the changes of one write transaction, in their order. */
export interface UploadRequest {
  /** The device's id, a colon and the number of the transaction there. */
  readonly operationId: string
  /** Not checked yet; see `checkRowOp`. */
  readonly ops: readonly unknown[]
  /** All of the changes count or none. */
  readonly atomic: boolean
  /** Nobody typed this: a first body, a part's skeleton. */
  readonly quiet: boolean
  /** The device finds another line for words whose own was taken; others have them set aside. */
  readonly yieldsLines: boolean
}

type UploadStatus = "applied" | "unchanged" | "conflict" | "redirected" | "rejected"

/** Why a change was refused. The device has a text for each. */
export type RejectReason =
  | "name_conflict"
  | "edited_elsewhere"
  | "invalid_parent"
  | "cycle"
  | "object_not_found"
  | "block_not_found"
  | "not_found"
  | "forbidden_space"
  | "forbidden"
  | "too_large"
  | "server_error"

/** What became of one change. */
export interface Outcome {
  readonly status: UploadStatus
  readonly reason?: RejectReason | "atomic"
  /** The object into which the row's object was merged. */
  readonly redirectTo?: string
  /** The edit brought its object back from the trash. */
  readonly restored?: true
  /** The title that the object got, because its own was taken. */
  readonly renamedTo?: string
  /** Of a deleted row: the last version of it, by which a restored server knows it again. */
  readonly version?: number
}

export interface UploadResult extends Outcome {
  readonly id: string | null
  readonly table: string | null
}

export interface UploadAnswer {
  /** One for each change, in the order of the upload. */
  readonly results: readonly UploadResult[]
  /** Nothing was applied. The upload shall come again, with other lines in place of these. */
  readonly taken?: readonly Row[]
}

export const applied: Outcome = { status: "applied" }
export const unchanged: Outcome = { status: "unchanged" }
export const rejected = (reason: RejectReason): Outcome => ({ status: "rejected", reason })

/**
 * The request as a whole makes no sense. Anything wrong with a single row is answered as that row's
 * result instead: a device repeats a failed upload for ever, and all later ones wait behind it.
 */
export class MalformedUpload extends Error {
  override name = "MalformedUpload"
}

const mostOps = 100_000

export const readUploadRequest = (body: unknown): UploadRequest => {
  if (!isRecord(body) || typeof body.operationId !== "string" || body.operationId === "") {
    throw new MalformedUpload("The upload has no operationId")
  }
  if (!Array.isArray(body.ops)) throw new MalformedUpload("The upload has no list of operations")
  if (body.ops.length > mostOps) {
    throw new MalformedUpload(`The upload has more than ${mostOps} operations`)
  }
  return {
    operationId: body.operationId,
    ops: body.ops,
    atomic: body.atomic === true,
    quiet: body.quiet === true,
    yieldsLines: body.yieldsLines === true,
  }
}

/** The device that sent an upload: one client database. */
export const clientOf = (operationId: string): string => {
  const colon = operationId.indexOf(":")
  return colon < 0 ? operationId : operationId.slice(0, colon)
}
