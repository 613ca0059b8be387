/**
 * The ledger of unsaved lines: whether each of them waits to be written or is being written, and
 * how the database has it.
 */
import { type Block, parseTreeKey } from "#model/blocks/block.ts"
import type { OutlineState } from "#model/store/outlineState.ts"

export interface LineChange {
  /** The line as it is in the database, or null if it is new. */
  readonly stored: Block | null
  /** The line was folded or unfolded. */
  readonly isFolded?: true
}

/** Changes by the line's id. */
export type LineChanges = ReadonlyMap<string, LineChange>
/** The changes of each outline, by its tree key. */
export type TreeChanges = ReadonlyMap<string, LineChanges>

export interface SaveLedger {
  readonly waiting: TreeChanges
  readonly writing: TreeChanges
  /** Objects whose last write failed, the latest at the end. */
  readonly failed: readonly string[]
  /**
   * Rises when a write has succeeded and when outlines from the database were shown. Rows that were
   * read before may then be older than the outlines.
   */
  readonly version: number
}

export const emptyLedger: SaveLedger = {
  waiting: new Map(),
  writing: new Map(),
  failed: [],
  version: 0,
}

/** Joins earlier and later changes. The stored versions are those from before the earlier ones. */
const joinChanges = (earlier: LineChanges | undefined, later: LineChanges): LineChanges => {
  let joined: Map<string, LineChange> | undefined
  for (const [id, change] of later) {
    const known = earlier?.get(id)
    // Further edits of a line don't change its stored version.
    if (known && (known.isFolded || !change.isFolded)) continue
    joined ??= new Map(earlier)
    joined.set(id, known ? { ...change, stored: known.stored } : change)
  }
  return joined ?? earlier ?? later
}

const joinTrees = (earlier: TreeChanges, later: TreeChanges): TreeChanges => {
  const joined = new Map(earlier)
  for (const [key, changes] of later) {
    if (changes.size) joined.set(key, joinChanges(earlier.get(key), changes))
  }
  return joined
}

export const addChanges = (ledger: SaveLedger, changes: TreeChanges): SaveLedger => ({
  ...ledger,
  waiting: joinTrees(ledger.waiting, changes),
})

/**
 * All waiting lines are being written now, except those of objects that are gone from the store.
 */
export const beginWriting = (ledger: SaveLedger, trees: OutlineState["trees"]): SaveLedger => ({
  ...ledger,
  waiting: new Map(),
  writing: new Map([...ledger.waiting].filter(([key]) => trees.has(key))),
})

/** The lines of these objects have been written. */
export const endWriting = (ledger: SaveLedger, objectIds: readonly string[]): SaveLedger => ({
  ...ledger,
  writing: new Map(
    [...ledger.writing].filter(([key]) => !objectIds.includes(parseTreeKey(key).objectId)),
  ),
  failed: ledger.failed.filter(id => !objectIds.includes(id)),
  version: ledger.version + 1,
})

/** The write of these objects has failed, and the writes after it were not made. */
export const failWriting = (ledger: SaveLedger, objectIds: readonly string[]): SaveLedger => ({
  ...ledger,
  waiting: joinTrees(ledger.writing, ledger.waiting),
  writing: new Map(),
  failed: [...ledger.failed.filter(id => !objectIds.includes(id)), ...objectIds],
})

type LineEntry = readonly [string, LineChange]

const changeObject = (
  changes: TreeChanges,
  objectId: string,
  change: (lines: LineChanges, key: string) => readonly LineEntry[],
): TreeChanges =>
  new Map(
    [...changes].map(([key, lines]) =>
      parseTreeKey(key).objectId === objectId ? [key, new Map(change(lines, key))] : [key, lines],
    ),
  )

/** Another tab has written these lines of the object as they are in `trees`. */
export const storeElsewhere = (
  ledger: SaveLedger,
  { objectId, ids }: { readonly objectId: string; readonly ids: ReadonlySet<string> },
  trees: OutlineState["trees"],
): SaveLedger => {
  const store = (lines: LineChanges, key: string) =>
    [...lines].map(([id, change]): LineEntry => {
      const stored = trees.get(key)?.blocks.get(id) ?? null
      return [id, ids.has(id) ? { ...change, stored } : change]
    })
  return { ...ledger, waiting: changeObject(ledger.waiting, objectId, store) }
}

/** Gives lines of an object other ids. The keys of `newIds` are the old ids. */
export const renameLines = (
  ledger: SaveLedger,
  objectId: string,
  newIds: ReadonlyMap<string, string>,
): SaveLedger => {
  const rename = (lines: LineChanges) => [
    ...[...lines].filter(([id]) => !newIds.has(id)),
    ...[...newIds].flatMap(([id, newId]): LineEntry[] => {
      const change = lines.get(id)
      const stored = change?.stored && { ...change.stored, id: newId }
      return change ? [[newId, { ...change, stored: stored ?? null }]] : []
    }),
  ]
  return {
    ...ledger,
    waiting: changeObject(ledger.waiting, objectId, rename),
    writing: changeObject(ledger.writing, objectId, rename),
  }
}
