import { syncedTables } from "#exchange/syncedTables.ts"
import { contentSearchText } from "#model/content/contentText.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { perStore } from "../store/perStore.ts"
import type { LiveNote, Reader } from "./liveNotes.ts"
import { readContent } from "./readContent.ts"

/** A block that matched: its row, its text as people read it, and the note that it stands in. */
export type BlockHit = Row & {
  readonly text: string
  readonly title: string
  readonly object_class_id: string
}

/** Hits, and for each the blocks above it: its parent with `depth` 1, and so on to the top. */
export interface HitsInContext {
  readonly rows: readonly BlockHit[]
  readonly ancestors: readonly (Row & { readonly hit: string; readonly depth: number })[]
}

const selectBlock = perStore(({ db }) =>
  db.prepare<[string], Row>(
    `SELECT id, ${syncedTables.blocks.columns.join(", ")} FROM blocks WHERE id = ?`,
  ),
)

const selectTitle = perStore(({ db }) =>
  db
    .prepare<[string, SqlValue], string>("SELECT title FROM objects WHERE id = ? AND space_id = ?")
    .pluck(),
)

export const readHit = (store: Store, blockId: string, note: LiveNote): BlockHit | null => {
  const row = selectBlock(store).get(blockId)
  if (!row) return null
  const titleOf = (id: string) => selectTitle(store).get(id, row.space_id ?? null)
  const text = contentSearchText(readContent(row.content), titleOf)
  return { ...row, text, title: note.title, object_class_id: note.class_id }
}

/** An answer has room for some thousand blocks. More would take the time and memory of everyone. */
const mostCharacters = 4_000_000

const createRoom = () => {
  let characters = 0
  return ({ content, props }: Row): boolean => {
    const isFirst = characters === 0
    characters += String(content).length + String(props).length
    return isFirst || characters <= mostCharacters
  }
}

/** Those that fit into an answer. A block that has gone since it was found is left out. */
export const readHits = (
  { store }: Reader,
  found: readonly (readonly [blockId: string, note: LiveNote])[],
): readonly BlockHit[] => {
  const hasRoom = createRoom()
  const hits: BlockHit[] = []
  for (const [id, note] of found) {
    const hit = readHit(store, id, note)
    if (!hit) continue
    if (!hasRoom(hit)) break
    hits.push(hit)
  }
  return hits
}

/** Nobody nests deeper; endless ways up would take all memory, once for each hit. */
const mostAbove = 100

export const withAncestors = ({ store }: Reader, rows: readonly BlockHit[]): HitsInContext => {
  const hasRoom = createRoom()
  const known = new Map<string, Row | undefined>()
  const read = (id: string) => {
    if (!known.has(id)) known.set(id, selectBlock(store).get(id))
    return known.get(id)
  }
  const ancestorsOf = (hit: BlockHit) => {
    const above = []
    let { parent_id: parentId } = hit as Row
    while (typeof parentId === "string" && above.length < mostAbove) {
      const parent = read(parentId)
      if (!parent || !hasRoom(parent)) break
      above.push({ ...parent, hit: hit.id, depth: above.length + 1 })
      parentId = parent.parent_id
    }
    return above
  }
  return { rows, ancestors: rows.flatMap(ancestorsOf) }
}
