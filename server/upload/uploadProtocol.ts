import { isRecord } from "#shared/lib/isRecord.ts"
import type { Row } from "../store/buckets.ts"

/** An upload: the changes of one write transaction on a device, in their order. */
export interface UploadRequest {
  /** The device's id, a colon and the number of its transaction. */
  readonly operationId: string
  /** Not checked yet; see `checkRowOp`. */
  readonly ops: readonly unknown[]
  /** Whether either all changes are applied or none. */
  readonly atomic: boolean
  /** Whether nobody typed the changes, as with the first text of a note. */
  readonly quiet: boolean
  /**
   * Whether the device can move its text into a new line if somebody else has taken the old one. For other
   * devices the text becomes a conflict.
   */
  readonly yieldsLines: boolean
  /** Whether the transaction comes in several uploads, which all have its number. */
  readonly isPart: boolean
  /** The device's last transaction that it knows to be accepted. Null if it doesn't tell. */
  readonly after: number | null
}

type UploadStatus = "applied" | "unchanged" | "conflict" | "redirected" | "rejected"

/** Why a change was refused. Devices have a text for each reason. */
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
  | "name_too_long"
  | "server_error"

/** The result of one change. */
export interface Outcome {
  readonly status: UploadStatus
  readonly reason?: RejectReason | "atomic"
  /** The object that the wanted one was merged into. */
  readonly redirectTo?: string
  /** Set if the edit has brought its object back from the trash. */
  readonly restored?: true
  /** The new title of the object, if its own was taken. */
  readonly renamedTo?: string
}

export interface UploadResult extends Outcome {
  readonly id: string | null
  readonly table: string | null
}

export interface UploadAnswer {
  /** One result for each change, in the same order. */
  readonly results: readonly UploadResult[]
  /**
   * The version of everything that the upload has changed. If the server loses that, devices return it with
   * this version.
   */
  readonly version?: number
  /**
   * Lines that somebody else has taken. Nothing was applied, and the device has to upload again with new
   * lines instead of these.
   */
  readonly taken?: readonly Row[]
  /** The device's new id, if another device has the same one. */
  readonly clientId?: string
}

export const applied: Outcome = { status: "applied" }
export const unchanged: Outcome = { status: "unchanged" }
export const rejected = (reason: RejectReason): Outcome => ({ status: "rejected", reason })

/**
 * Thrown if the request as a whole is invalid. A fault in a single change is reported in its result
 * instead, since a device repeats a failed upload for ever while all later ones wait.
 */
export class MalformedUpload extends Error {
  override name = "MalformedUpload"
}

export const mostOps = 100_000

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
    isPart: body.isPart === true,
    after: typeof body.after === "number" ? body.after : null,
  }
}

/** The id of the device that sent an upload. */
export const clientOf = (operationId: string): string => {
  const colon = operationId.indexOf(":")
  return colon < 0 ? operationId : operationId.slice(0, colon)
}
