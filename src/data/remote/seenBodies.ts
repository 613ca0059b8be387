/**
 * Remembers when the outlines of an object last agreed with the database, to tell which of its rows
 * may have changed since.
 */
import type { BlockRow } from "#exchange/rowMappers.ts"
import type { BlockTree } from "#model/blocks/block.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { continuesText } from "#model/content/continuesText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { diffMaps } from "#shared/lib/persistentMap.ts"
import { dataStore } from "../store/dataStore.ts"
import { idList } from "../store/rowReads.ts"

// What the database says now

/**
 * The sync client lists here the rows that were written on this device, until it has stored the
 * server's answer. If the server refuses a block, its old row returns, and only this list changes.
 */
const unansweredBlocks = "SELECT row_id FROM ps_updated_rows WHERE row_type = 'blocks'"

/**
 * When another tab writes blocks, they keep their version and time, so the time of the object is
 * part of the signature.
 */
const signatureQuery = `WITH unanswered AS (
    SELECT object_id, count(*) AS n FROM blocks WHERE id IN (${unansweredBlocks}) GROUP BY object_id
  )
  SELECT ids.value AS id,
    (SELECT count(*) || ':' || ifnull(max(version), '') || ':' || ifnull(max(updated_at), '') || ':'
        || ifnull(group_concat(iif(collapsed, id, NULL)), '')
      FROM blocks WHERE object_id = ids.value)
    || ':' || ifnull((SELECT updated_at FROM objects WHERE id = ids.value), '')
    || ':' || ifnull((SELECT n FROM unanswered WHERE object_id = ids.value), 0) AS signature
  FROM json_each(?) AS ids`

interface BodySignature {
  readonly id: string
  /** Changes whenever any row of the object does. */
  readonly signature: string
}

export const readSignatures = async (
  objectIds: readonly string[],
): Promise<readonly BodySignature[]> => {
  const params = () => [idList(objectIds)]
  return (await dataStore.queryRows<BodySignature>({ sql: signatureQuery, params })).rows
}

/**
 * One statement, so that all values are of the same moment: rows may leave the device and come back
 * unchanged.
 */
const stateQuery = `SELECT (SELECT signature FROM (${signatureQuery})) AS signature,
    json_group_object(id, ifnull(version, '') || ':' || collapsed) AS stamps,
    json_group_array(id) FILTER (WHERE id IN (${unansweredBlocks})) AS unanswered
  FROM blocks WHERE object_id = ?`

export interface BodyState {
  readonly signature: string
  /**
   * For each block a text that changes when the server sends a new version and when the block is
   * folded.
   */
  readonly stamps: Readonly<Record<string, string>>
  /** Blocks that this device has written and the server hasn't answered for yet. */
  readonly unanswered: readonly string[]
}

export const readState = async (objectId: string): Promise<BodyState> => {
  const { rows } = await dataStore.queryRows<Record<keyof BodyState, string>>({
    sql: stateQuery,
    params: () => [idList([objectId]), objectId],
  })
  const { signature, stamps, unanswered } = rows[0]!
  return { signature, stamps: JSON.parse(stamps), unanswered: JSON.parse(unanswered) }
}

/**
 * Whether rows that were read after `state` still belong to it. If not, the difference may be gone
 * again soon.
 */
export const isSameMoment = (rows: readonly BlockRow[], { stamps }: BodyState): boolean =>
  rows.length === Object.keys(stamps).length &&
  rows.every(({ id, collapsed }) => stamps[id]?.endsWith(`:${collapsed}`))

// What this page has seen

/** The last moment in which the outlines of an object agreed with the database. */
export interface SeenBody {
  /** Null when there were unsaved edits, since the server may refuse one before the next look. */
  readonly signature: string | null
  readonly stamps: BodyState["stamps"]
  readonly trees: readonly BlockTree[]
  /**
   * Blocks with text that was unsaved, or not yet answered by the server; each with its last text
   * that the server had answered for.
   */
  readonly pending: ReadonlyMap<string, InlineContent>
}

/** The last text of a block that the server had answered for. */
const answeredContent = (seen: SeenBody | undefined, id: string): InlineContent =>
  seen?.pending.get(id) ??
  seen?.trees.find(({ blocks }) => blocks.has(id))?.blocks.get(id)?.content ??
  []

export const toSeenBody = (
  before: SeenBody | undefined,
  { signature, stamps, unanswered }: BodyState,
  trees: readonly BlockTree[],
  unsaved: ReadonlySet<string>,
): SeenBody => {
  const pending = [...unsaved, ...unanswered].map(id => [id, answeredContent(before, id)] as const)
  return {
    signature: unsaved.size ? null : signature,
    stamps,
    trees,
    pending: new Map(pending),
  }
}

/**
 * The trees are compared as well: when the server refuses an edit at once, the rows are as before,
 * but the outlines aren't.
 */
export const isAsSeen = (
  seen: SeenBody | undefined,
  signature: string,
  trees: readonly BlockTree[],
): boolean =>
  seen?.signature === signature &&
  seen.trees.length === trees.length &&
  seen.trees.every((tree, index) => tree === trees[index])

/**
 * The only blocks that can differ from the database; null when all must be compared. Mostly these
 * are the page's own edits and their return from the server, and in a long note reading all rows
 * takes too long.
 */
export const changedBlocks = (
  seen: SeenBody | undefined,
  { stamps, unanswered }: BodyState,
  trees: readonly BlockTree[],
): ReadonlySet<string> | null => {
  if (seen?.trees.length !== trees.length || trees.some(tree => tree.isUnwritten)) return null
  const changed = new Set([...seen.pending.keys(), ...unanswered])
  for (const id in stamps) if (seen.stamps[id] !== stamps[id]) changed.add(id)
  for (const id in seen.stamps) if (stamps[id] === undefined) changed.add(id)
  // Includes blocks that were edited here, as the server may have restored their old rows.
  for (const [index, { blocks }] of trees.entries()) {
    diffMaps(seen.trees[index]!.blocks, blocks, id => changed.add(id))
  }
  return changed
}

/**
 * Whether others have continued the text that is shown here, as far as this page can tell. They
 * haven't when they deleted it, when the line was still empty here, or when their text lacks the
 * words that were written here.
 */
export const isContinued = (
  seen: SeenBody | undefined,
  shown: BlockRow | undefined,
  stored: BlockRow | undefined,
  isAnswered: boolean,
): boolean => {
  if (!shown || !stored || shown.content === "[]") return false
  if (!seen) return true
  const known = answeredContent(seen, shown.id)
  if (!seen.pending.has(shown.id) && JSON.stringify(known) === shown.content) return true
  // The server's answer may arrive together with words that another user has added. The new text
  // then contains the text from here.
  const textOf = ({ content }: BlockRow) => contentPlainText(JSON.parse(content))
  return isAnswered && continuesText(textOf(stored), textOf(shown), contentPlainText(known))
}
