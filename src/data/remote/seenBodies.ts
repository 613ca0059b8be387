/** What this page last saw of the rows of an object, and so what can have changed in them since. */
import type { BlockRow } from "#exchange/rowMappers.ts"
import type { BlockTree } from "#model/blocks/block.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { diffMaps } from "#shared/lib/persistentMap.ts"
import { dataStore } from "../store/dataStore.ts"
import { idList } from "../store/rowReads.ts"
import { holdsWords } from "./ownWords.ts"

// What the database says

/**
 * The sync client lists here what was written on this device until the server's answer is stored. A
 * block that the server refuses gets its old row back, and nothing else tells of that.
 */
const unansweredBlocks = "SELECT row_id FROM ps_updated_rows WHERE row_type = 'blocks'"

/**
 * Blocks keep their version and time when a page of this device writes them, so the time of their
 * object counts as well: another tab may have written.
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
  /** Differs as soon as anything has changed in the rows of the object. */
  readonly signature: string
}

export const readSignatures = async (
  objectIds: readonly string[],
): Promise<readonly BodySignature[]> => {
  const params = () => [idList(objectIds)]
  return (await dataStore.queryRows<BodySignature>({ sql: signatureQuery, params })).rows
}

/** All from one moment: rows that leave the device may come back as they were. */
const stateQuery = `SELECT (SELECT signature FROM (${signatureQuery})) AS signature,
    json_group_object(id, ifnull(version, '') || ':' || collapsed) AS stamps,
    json_group_array(id) FILTER (WHERE id IN (${unansweredBlocks})) AS unanswered
  FROM blocks WHERE object_id = ?`

export interface BodyState {
  readonly signature: string
  /** By block id: a text that changes with what comes from the server and with folds. */
  readonly stamps: Readonly<Record<string, string>>
  /** The blocks that this device has written, here or in another tab, without the server's answer. */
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

/** Whether rows that were read later are as they were then. What differs may soon be gone again. */
export const isSameMoment = (rows: readonly BlockRow[], { stamps }: BodyState): boolean =>
  rows.length === Object.keys(stamps).length &&
  rows.every(({ id, collapsed }) => stamps[id]?.endsWith(`:${collapsed}`))

// What this page has seen of it

/** The moment in which the outlines of an object last agreed with the database. */
export interface SeenBody {
  /** Null when something was yet to be saved: the server may refuse it before anybody looks again. */
  readonly signature: string | null
  readonly stamps: BodyState["stamps"]
  readonly trees: readonly BlockTree[]
  /**
   * The blocks whose text here the database had yet to get, or the server to answer, with what they said
   * before that.
   */
  readonly pending: ReadonlyMap<string, InlineContent>
}

/** What a block said when the server last had all that was written in it here. */
const answeredContent = (seen: SeenBody | undefined, id: string): InlineContent =>
  seen?.pending.get(id) ??
  seen?.trees.find(({ blocks }) => blocks.has(id))?.blocks.get(id)?.content ??
  []

export const seeBody = (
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

/** What the server refuses at once leaves the rows as they were, but not the outlines. */
export const isAsSeen = (
  seen: SeenBody | undefined,
  signature: string,
  trees: readonly BlockTree[],
): boolean =>
  seen?.signature === signature &&
  seen.trees.length === trees.length &&
  seen.trees.every((tree, index) => tree === trees[index])

/**
 * Most of what changes in the rows of a note is what this page has written, and then its echo from the
 * server. In a long note it takes a while to find that out from all rows, so these are the few blocks that
 * can differ; null when all have to be looked at.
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
  // What was changed here may have been put back since.
  for (const [index, { blocks }] of trees.entries()) {
    diffMaps(seen.trees[index]!.blocks, blocks, id => changed.add(id))
  }
  return changed
}

/**
 * Whether others have gone on in a line from what it says here, as far as this page can tell. They haven't
 * when they took it away, when it is empty here and they have begun it, and when they wrote without a word
 * of what is shown, which the server has set aside.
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
  // Whoever goes on at once is heard together with the server. Their text holds what was written here.
  const textOf = ({ content }: BlockRow) => contentPlainText(JSON.parse(content))
  return isAnswered && holdsWords(textOf(stored), textOf(shown), contentPlainText(known))
}
