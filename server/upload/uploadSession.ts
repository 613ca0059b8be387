import { sameStored } from "#exchange/mergeRow.ts"
import type { HistoryKind } from "../history/journal.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { type Reach, touchedRows } from "../store/ownRows.ts"
import type { RowOp, Values } from "./checkRowOp.ts"
import { createRowDraft, type RowDraft } from "./rowDraft.ts"
import { type Outcome, type RejectReason, rejected } from "./uploadProtocol.ts"

/** One upload while it is worked on: who sends it, the draft of the rows, and what became of it. */
export interface Upload extends Reach {
  readonly store: Store
  /** The device; empty when the server itself has something to put in order. */
  readonly clientId: string
  /** One moment for everything that the upload changes. */
  readonly now: string
  readonly atomic: boolean
  readonly quiet: boolean
  /** What a server that was restored from a backup has lost, and not what somebody does now. */
  readonly isReturned: boolean
  /**
   * Rows that the device once got from this server, with the versions that they had. Another device may
   * have brought an earlier state of them, over which the later one goes.
   */
  readonly oldVersions: Map<string, number>
  /** What the version history calls it, where that doesn't show from the changes. */
  readonly historyKind?: HistoryKind
  readonly rows: RowDraft
  /** By the place of the change in the upload. */
  readonly outcomes: Outcome[]
  /** The change that put a block where it stands: it answers for a place that can't be. */
  readonly placedBy: Map<string, number>
  /** The change that deleted an object or a block. */
  readonly deletedBy: Map<string, RowOp>
  /** Blocks that the device wanted to delete where they no longer are. */
  readonly movedElsewhere: Set<string>
  /** The change that gave a live object its title. */
  readonly titledBy: Map<string, { readonly index: number; readonly isNew: boolean }>
  /** New settings and classes by what they name; a second one in the upload means the same row. */
  readonly createdByName: Map<string, string>
  readonly repeats: Repeats
}

/** The rows that an upload has changed, and how much of them it has read again to change them again. */
interface Repeats {
  readonly changed: Set<string>
  characters: number
}

type UploadOptions = Omit<
  Upload,
  | "rows"
  | "outcomes"
  | "placedBy"
  | "deletedBy"
  | "movedElsewhere"
  | "titledBy"
  | "createdByName"
  | "repeats"
  | "oldVersions"
  | "atomic"
  | "quiet"
  | "isReturned"
> &
  Partial<Pick<Upload, "atomic" | "quiet" | "isReturned">>

export const createUpload = (options: UploadOptions): Upload => ({
  atomic: false,
  quiet: false,
  isReturned: false,
  ...options,
  rows: createRowDraft(options.store, options),
  outcomes: [],
  placedBy: new Map(),
  deletedBy: new Map(),
  movedElsewhere: new Set(),
  titledBy: new Map(),
  createdByName: new Map(),
  oldVersions: new Map(),
  repeats: { changed: new Set(), characters: 0 },
})

/** Whether a change is one of another account's rows, or leads to one. */
export const namesForeign = ({ rows }: Upload, { table, id, values, before }: RowOp): boolean =>
  touchedRows(table, id, { ...before, ...values }).some(named =>
    rows.isTaken(named.table, named.id),
  )

/** Devices hardly ever change a row twice in one go. */
const mostRepeated = 16 * 1024 * 1024

/**
 * Whether the upload changes the same long rows again and again. Each time takes as long as the row is
 * long, and nobody else is answered meanwhile.
 */
export const repeatsTooMuch = ({ repeats }: Upload, row: Row | undefined): boolean => {
  if (!row) return false
  if (!repeats.changed.has(row.id)) {
    repeats.changed.add(row.id)
    return false
  }
  for (const value of Object.values(row)) repeats.characters += String(value).length
  return repeats.characters > mostRepeated
}

/** Thrown out of an atomic upload by the first change that can't be had as it is. */
export class AtomicRefusal extends Error {
  override name = "AtomicRefusal"
  readonly index: number
  readonly reason: RejectReason

  constructor(index: number, reason: RejectReason) {
    super(`Change ${index} of an atomic upload: ${reason}`)
    this.index = index
    this.reason = reason
  }
}

/** Refuses a change whose fault shows only when all changes are in place. */
export const refuseLate = (upload: Upload, index: number, reason: RejectReason): void => {
  if (upload.atomic) throw new AtomicRefusal(index, reason)
  upload.outcomes[index] = rejected(reason)
}

/** Set and not null: a row that lies in the trash, is deleted, and so on. */
export const isSet = (value: SqlValue | undefined): boolean => value !== null && value !== undefined

/** Neither a tombstone nor missing. An object in the trash is there. */
export const isObjectThere = (row: Row | undefined): row is Row & { readonly purged_at: null } =>
  row !== undefined && !isSet(row.purged_at)

/** There, and not in the trash. */
export const isObjectLive = (row: Row | undefined): row is Row =>
  isObjectThere(row) && !isSet(row.deleted_at)

export const isRowThere = (row: Row | undefined): row is Row & { readonly deleted_at: null } =>
  row !== undefined && !isSet(row.deleted_at)

/** Those of the columns that are given. */
export const pickColumns = (values: Values, columns: readonly string[]): Values =>
  Object.fromEntries(
    columns.flatMap(column => (column in values ? [[column, values[column] ?? null]] : [])),
  )

/**
 * An atomic upload was computed from rows that the device believed to know. Each must still be like
 * that, or be already as the upload wants it.
 */
export const requireKnown = (upload: Upload, op: RowOp, row: Row): void => {
  if (!upload.atomic) return
  for (const [column, value] of Object.entries(op.before)) {
    const isWanted = column in op.values && sameStored(row[column], op.values[column])
    if (!isWanted && !sameStored(row[column], value)) {
      throw new AtomicRefusal(op.index, "edited_elsewhere")
    }
  }
}
