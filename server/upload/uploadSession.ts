import { sameStored } from "#exchange/mergeRow.ts"
import type { HistoryKind } from "../history/historyPoints.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { type AccountSpaces, namedRows } from "../store/ownRows.ts"
import type { RowOp, Values } from "./checkRowOp.ts"
import { createRowDraft, type RowDraft } from "./rowDraft.ts"
import { type Outcome, type RejectReason, rejected } from "./uploadProtocol.ts"

/** An upload while it is handled: its sender, the draft of its rows, and the outcomes. */
export interface Upload extends AccountSpaces {
  readonly store: Store
  /** The id of the device. Empty for changes by the server itself. */
  readonly clientId: string
  /** The time of everything that the upload changes. */
  readonly now: string
  readonly atomic: boolean
  readonly quiet: boolean
  /** Whether the sender turns out to be a copy of another device. */
  readonly isCopy: boolean
  /**
   * What the upload returns to a restored server that has lost it: states of rows that the device had
   * received or deleted, or the device's own changes. Null for new edits.
   */
  readonly returns: "rows" | "changes" | null
  /**
   * The versions of returned rows before the loss. Another device may have returned an earlier state,
   * which the later one replaces.
   */
  readonly oldVersions: Map<string, number>
  /** The kind of the point in the history, if the changes don't show it. */
  readonly historyKind?: HistoryKind
  readonly rows: RowDraft
  /** By the index of the change in the upload. */
  readonly outcomes: Outcome[]
  /** For each placed block, the index of its change, which is refused if the place is impossible. */
  readonly placedBy: Map<string, number>
  /** The change that deleted an object or a block. */
  readonly deletedBy: Map<string, RowOp>
  /** Blocks that the device wanted to delete, and that others have moved since. */
  readonly movedElsewhere: Set<string>
  /** Deleted notes that the last change has brought back, with the time of their deletion. */
  readonly broughtBack: Map<string, string>
  /** The deleted state of lines that the last change has moved to a live place. */
  readonly movedOut: Row[]
  /** For each live object, the change that gave it its title. */
  readonly titledBy: Map<string, { readonly index: number; readonly isNew: boolean }>
  /** New settings and classes by their names. A second one in the upload means the same row. */
  readonly createdByName: Map<string, string>
  readonly repeats: Repeats
  /** The notes that stand here under another id, by the ids that devices know. */
  readonly renamed: Map<string, string>
}

/** The changed rows, and how many characters were read again because a row is changed again. */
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
  | "broughtBack"
  | "movedOut"
  | "titledBy"
  | "createdByName"
  | "repeats"
  | "renamed"
  | "oldVersions"
  | "atomic"
  | "quiet"
  | "isCopy"
  | "returns"
> &
  Partial<Pick<Upload, "atomic" | "quiet" | "isCopy" | "returns">>

export const createUpload = (options: UploadOptions): Upload => ({
  atomic: false,
  quiet: false,
  isCopy: false,
  returns: null,
  ...options,
  rows: createRowDraft(options.store, options),
  outcomes: [],
  placedBy: new Map(),
  deletedBy: new Map(),
  movedElsewhere: new Set(),
  broughtBack: new Map(),
  movedOut: [],
  titledBy: new Map(),
  createdByName: new Map(),
  oldVersions: new Map(),
  repeats: { changed: new Set(), characters: 0 },
  renamed: new Map(),
})

/** Whether a change would write or name a row of another account. */
export const namesOthersRows = ({ rows }: Upload, { table, id, values, before }: RowOp): boolean =>
  !rows.mayWrite(table, id) ||
  namedRows(table, { ...before, ...values }).some(named => rows.isTaken(named.table, named.id))

/** In characters. Devices hardly ever change a row twice in one upload. */
const mostRepeated = 16 * 1024 * 1024

/** Whether the upload changes the same long rows again and again, each time while other requests wait. */
export const repeatsTooMuch = ({ repeats }: Upload, row: Row | undefined): boolean => {
  if (!row) return false
  if (!repeats.changed.has(row.id)) {
    repeats.changed.add(row.id)
    return false
  }
  for (const value of Object.values(row)) repeats.characters += String(value).length
  return repeats.characters > mostRepeated
}

/** Thrown by the first change of an atomic upload that can't be applied. */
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

/** Refuses a change whose fault shows only after all changes are applied. */
export const refuseLate = (upload: Upload, index: number, reason: RejectReason): void => {
  if (upload.atomic) throw new AtomicRefusal(index, reason)
  upload.outcomes[index] = rejected(reason)
}

/** Whether a value such as `deleted_at` is set. */
export const isSet = (value: SqlValue | undefined): boolean => value !== null && value !== undefined

/** Whether the object exists. It can be in the trash. */
export const isObjectThere = (row: Row | undefined): row is Row & { readonly purged_at: null } =>
  row !== undefined && !isSet(row.purged_at)

/** Whether the object exists and isn't in the trash. */
export const isObjectLive = (row: Row | undefined): row is Row =>
  isObjectThere(row) && !isSet(row.deleted_at)

export const isRowThere = (row: Row | undefined): row is Row & { readonly deleted_at: null } =>
  row !== undefined && !isSet(row.deleted_at)

/** The given ones among the columns. */
export const pickColumns = (values: Values, columns: readonly string[]): Values =>
  Object.fromEntries(
    columns.flatMap(column => (column in values ? [[column, values[column] ?? null]] : [])),
  )

/**
 * Checks that the row is still as the device knew it, or already as the upload wants it. An atomic upload
 * was computed from those values.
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
