import { contentSearchText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { bodyBucket, type SqlValue } from "../store/buckets.ts"
import { perStore } from "../store/perStore.ts"

/** A block with text: in lower case, on one line. */
export interface BlockText {
  readonly id: string
  readonly text: string
}

const isReadable = (node: unknown): boolean => {
  if (!isRecord(node)) return false
  if (node.type === "text") return typeof node.text === "string"
  return node.type !== "wikiLink" || isRecord(node.attrs)
}

/** Stored content, without nodes that no text can be made of. */
export const readContent = (content: SqlValue | undefined): InlineContent => {
  const nodes: unknown = typeof content === "string" ? JSON.parse(content) : null
  return Array.isArray(nodes) ? nodes.filter(isReadable) : []
}

/** Pauses in writing, after which there is time to read. */
const quietMs = 1000

/**
 * The texts of all notes, held in memory. Looking through a hundred thousand blocks this way takes some
 * milliseconds whatever is looked for. A full-text index takes ten times as long for what stands in
 * most of them, and makes every write dearer.
 *
 * They are read from the rows again whenever these have changed: when someone searches, or before that
 * as soon as nothing is written.
 */
export const noteTextsOf = perStore(store => {
  const blocks = store.db.prepare<[string], { id: string; content: string | null }>(
    `SELECT id, content FROM blocks WHERE object_id = ? AND deleted_at IS NULL
     ORDER BY updated_at DESC, sort_key`,
  )
  const texts = new Map<string, readonly BlockText[]>()
  const changed = new Set(
    store.db.prepare<[], string>("SELECT DISTINCT object_id FROM blocks").pluck().all(),
  )

  /** Of one object, the block that was changed last first. */
  const textsOf = (objectId: string): readonly BlockText[] => {
    if (changed.delete(objectId)) {
      const read = blocks.all(objectId).flatMap(({ id, content }) => {
        const text = contentSearchText(readContent(content)).toLowerCase()
        return text ? [{ id, text }] : []
      })
      texts.set(objectId, read)
    }
    return texts.get(objectId) ?? []
  }

  const readNext = () => {
    const [objectId] = changed
    if (objectId === undefined || !store.db.open) return
    textsOf(objectId)
    setImmediate(readNext).unref()
  }
  const pause = setTimeout(readNext, quietMs).unref()

  const bodies = bodyBucket("")
  store.onCommit(buckets => {
    for (const bucket of buckets) {
      if (bucket.startsWith(bodies)) changed.add(bucket.slice(bodies.length))
    }
    pause.refresh()
  })
  return textsOf
})
