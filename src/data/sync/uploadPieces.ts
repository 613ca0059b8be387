/**
 * The server only accepts uploads up to a certain size, and a refused row must not hold up the
 * others. So large transactions are sent in pieces.
 */
import type { CrudEntry } from "@powersync/common"
import { isValueTooLong } from "#model/blocks/block.ts"
import { limits } from "#model/limits.ts"

/** One change of a row, as it is sent. */
export interface UploadOp {
  readonly op: string
  readonly table: string
  readonly id: string
  readonly data: Readonly<Record<string, unknown>>
  /** For a change that a restored server gets back: the version that it had before the loss. */
  readonly version?: number
  /** Set when the server has refused the row even alone, and should only store the refusal. */
  readonly refused?: "too_large" | "server_error"
}

export const toUploadOp = ({ op, table, id, opData, metadata }: CrudEntry): UploadOp => ({
  op,
  table,
  id,
  data: opData ?? {},
  ...(metadata !== undefined && { version: Number(metadata) }),
})

const mostChanges = 50_000
const mostCharacters = 16_000_000

const lengthOf = ({ data }: UploadOp): number =>
  Object.values(data).reduce<number>((sum, value) => sum + String(value).length, 0)

/**
 * Notes come before their lines, lines before those under them, and deletions last. The pieces are
 * applied one by one, and a line whose parent is still missing would go to the top of its note.
 */
const inSafeOrder = (ops: readonly UploadOp[]): readonly UploadOp[] => {
  const parents = new Map<string, unknown>()
  for (const { op, table, id, data } of ops) {
    if (table === "blocks" && op !== "DELETE") parents.set(id, data.parent_id ?? parents.get(id))
  }
  const depths = new Map<unknown, number>()
  const depthOf = (id: string): number => {
    const path: unknown[] = []
    for (let at: unknown = id; parents.has(at as string) && !depths.has(at); ) {
      path.push(at)
      // Also ends a loop of parents.
      depths.set(at, 0)
      at = parents.get(at as string)
    }
    let depth = depths.get(parents.get(path.at(-1) as string)) ?? 0
    for (const each of path.reverse()) depths.set(each, ++depth)
    return depths.get(id) ?? 0
  }
  /** A row may be deleted and restored at once, so only a final deletion comes last. */
  const last = new Map(ops.map(op => [`${op.table} ${op.id}`, op]))
  const placeOf = (change: UploadOp) => {
    const { op, table, id } = change
    if (op === "DELETE" && last.get(`${table} ${id}`) === change) return Number.POSITIVE_INFINITY
    return table === "blocks" ? depthOf(id) : 0
  }
  const places = new Map(ops.map(op => [op, placeOf(op)]))
  return [...ops].sort((a, b) => {
    const [first, second] = [places.get(a)!, places.get(b)!]
    return first === second ? 0 : first - second
  })
}

/** Divides a transaction into uploads of a permitted size. Nearly always one is enough. */
export const inPieces = (
  ops: readonly UploadOp[],
  most = mostCharacters,
): readonly (readonly UploadOp[])[] => {
  const total = ops.reduce((sum, op) => sum + lengthOf(op), 0)
  if (ops.length <= mostChanges && total <= most) return [ops]
  const pieces: UploadOp[][] = [[]]
  let characters = 0
  for (const op of inSafeOrder(ops)) {
    characters += lengthOf(op)
    if (pieces.at(-1)!.length === mostChanges || characters > most) {
      pieces.push([])
      characters = lengthOf(op)
    }
    pieces.at(-1)!.push(op)
  }
  return pieces.filter(piece => piece.length > 0)
}

/** Halves an upload that the server has refused as a whole, to find the row that causes it. */
export const inHalves = (ops: readonly UploadOp[]): readonly (readonly UploadOp[])[] => {
  const ordered = inSafeOrder(ops)
  const half = Math.ceil(ops.length / 2)
  return [ordered.slice(0, half), ordered.slice(half)]
}

/** A record of the refused row, with the texts that the user can look up later. */
export const asRefused = ({ data, ...op }: UploadOp, status: number): UploadOp => {
  const { __before: _, ...values } = data
  const kept = Object.entries(values).filter(([, value]) => !isValueTooLong(String(value)))
  return {
    ...op,
    data: Object.fromEntries(kept),
    refused: status === 413 ? "too_large" : "server_error",
  }
}

/**
 * As `asRefused`, for changes that only count together: keeps the rows with text that somebody may
 * have written. The server stores one record for each piece.
 */
export const asRefusedUnit = (
  ops: readonly UploadOp[],
  status: number,
): readonly (readonly UploadOp[])[] => {
  const written = ops.filter(({ data }) => "content" in data || "title" in data)
  const kept = written.length > 0 ? written : ops.slice(0, 1)
  return inPieces(
    kept.map(op => asRefused(op, status)),
    limits.value / 2,
  )
}
