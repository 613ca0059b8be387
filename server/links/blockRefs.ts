/**
 * The links in blocks, and the index of them (`refs`) from which devices read backlinks and the graph.
 * Every change of the index makes open views read it again, so equal rows aren't written anew.
 */
import { createHash } from "node:crypto"
import { isLink } from "#exchange/storedLinks.ts"
import { contentRefs } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { isRowThere } from "../upload/uploadSession.ts"

interface ContentLinks {
  /** The ids of linked objects, without duplicates. */
  readonly objects: readonly string[]
  /** The ids of referenced blocks, without duplicates. */
  readonly blocks: readonly string[]
}

const none: ContentLinks = { objects: [], blocks: [] }

/** A quick test that spares most blocks from being parsed. */
const mayHoldLinks = (content: Row[string] | undefined): content is string =>
  typeof content === "string" && /"(?:wikiLink|blockRef)"/.test(content)

/** The objects and blocks that a stored content links to. */
export const linksOf = (content: Row[string] | undefined): ContentLinks => {
  if (!mayHoldLinks(content)) return none
  const nodes: unknown = JSON.parse(content)
  return Array.isArray(nodes) ? contentRefs(nodes.filter(isLink) as InlineContent) : none
}

const statements = perStore(({ db }) => ({
  ofBlock: db.prepare<[string], Row>(
    `SELECT id, space_id, object_id, block_id, target_type, target_id, target_object_id, part
     FROM refs WHERE block_id = ?`,
  ),
  // In pieces, since a line can have a hundred thousand links to it.
  toBlock: db.prepare<[string, SqlValue, number], Row & { readonly place: number }>(
    `SELECT id, space_id, object_id, block_id, target_type, target_id, target_object_id, part,
       rowid AS place
     FROM refs WHERE target_id = ? AND target_type = 'block' AND space_id = ? AND rowid > ?
     ORDER BY rowid LIMIT 1000`,
  ),
  objectOfBlock: db
    .prepare<[string, SqlValue], string>(
      "SELECT object_id FROM blocks WHERE id = ? AND space_id = ? AND deleted_at IS NULL",
    )
    .pluck(),
}))

const refIdOf = (blockId: string, type: string, targetId: string): string => {
  const hex = createHash("sha256").update(`${blockId} ${type} ${targetId}`).digest("hex")
  return [
    hex.slice(0, 8),
    hex.slice(8, 12),
    `8${hex.slice(13, 16)}`,
    `a${hex.slice(17, 20)}`,
    hex.slice(20, 32),
  ].join("-")
}

/** The most links of one block in the index. */
const mostRefs = 10_000

/** The objects of the blocks that are about to be written. */
type NewPlaces = ReadonlyMap<string, SqlValue>

/** By their ids. */
function* refsFor(store: Store, block: Row, newPlaces: NewPlaces): Steps<Map<string, Row>> {
  const { objects, blocks } = linksOf(block.content)
  const spaceId = block.space_id ?? null
  const refs = new Map<string, Row>()
  const add = (type: string, targetId: string, targetObjectId: SqlValue): void => {
    const id = refIdOf(block.id, type, targetId)
    refs.set(id, {
      id,
      space_id: spaceId,
      object_id: block.object_id ?? null,
      block_id: block.id,
      target_type: type,
      target_id: targetId,
      target_object_id: targetObjectId,
      part: block.part ?? null,
    })
  }
  for (const id of objects.slice(0, mostRefs)) {
    yield
    add("object", id, id)
  }
  for (const id of blocks.slice(0, mostRefs)) {
    yield
    const place = newPlaces.get(id) ?? statements(store).objectOfBlock.get(id, spaceId)
    add("block", id, place ?? null)
  }
  return refs
}

const isSame = (a: Row, b: Row): boolean => Object.keys(b).every(column => a[column] === b[column])

/** Updates the index for a block that is about to be written. */
export function* updateRefs(
  store: Store,
  before: Row | undefined,
  after: Row,
  newPlaces: NewPlaces = new Map(),
): Steps<void> {
  const sql = statements(store)
  const old = isRowThere(before) ? before : null
  const is = isRowThere(after)
  const isMoved = is && old && (old.object_id !== after.object_id || old.part !== after.part)
  if (is !== (old !== null) || isMoved || old?.content !== after.content) {
    const wanted = is ? yield* refsFor(store, after, newPlaces) : new Map<string, Row>()
    for (const ref of old && mayHoldLinks(old.content) ? sql.ofBlock.all(after.id) : []) {
      yield
      const next = wanted.get(ref.id)
      if (!next) store.removeRow("refs", ref.id)
      else if (isSame(ref, next)) wanted.delete(ref.id)
    }
    for (const ref of wanted.values()) {
      yield
      store.writeRow("refs", ref)
    }
  }
  if (is && (!old || isMoved)) {
    const linksAfter = (place: number) => sql.toBlock.all(after.id, after.space_id ?? null, place)
    for (let links = linksAfter(0); links.length > 0; links = linksAfter(links.at(-1)!.place)) {
      for (const ref of links) {
        yield
        if (ref.target_object_id === after.object_id) continue
        store.writeRow("refs", { ...ref, target_object_id: after.object_id ?? null })
      }
    }
  }
}
