import { blockColumns, blockRowFromSql, type HitBlockRow } from "#exchange/rowMappers.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { inAnyShell } from "#shared/lib/platform.ts"
import {
  bodyStreamHasSynced,
  openedBodyArrives,
  waitForBodies,
} from "../bodies/bodySubscriptions.ts"
import { subscribeBodiesLater } from "../bodies/laterBodies.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"
import { takeTurn } from "./requestQueue.ts"
import { idList, inIds } from "./rowReads.ts"

/**
 * Queries about links. The server keeps a row in `refs` for every link in a block, so these queries
 * also know the notes whose text isn't on this device.
 */

/** Links from objects in the trash don't count. */
const liveRefs = "refs r JOIN objects o ON o.id = r.object_id AND o.deleted_at IS NULL"

const inNotes = "coalesce(r.part, 'notes') = 'notes'"

/** The live objects that link into the given set from outside of it. */
export const incomingLinkSources = async ({
  ids,
}: {
  ids: readonly string[]
}): Promise<{ ids: string[] }> => {
  if (ids.length === 0) return { ids: [] }
  const rows = await syncDatabase.getAll<{ id: string }>(
    `SELECT DISTINCT r.object_id AS id FROM ${liveRefs}
    WHERE r.target_object_id ${inIds} AND r.object_id NOT ${inIds}`,
    [idList(ids), idList(ids)],
  )
  return { ids: rows.map(({ id }) => id) }
}

/** How often each block of the object is referenced. */
export const blockRefCounts = async ({
  objectId,
}: {
  objectId: string
}): Promise<{ counts: { target_id: string; n: number }[] }> => ({
  counts: await syncDatabase.getAll(
    `SELECT r.target_id, count(*) AS n FROM ${liveRefs}
    WHERE r.target_type = 'block' AND r.target_object_id = ? GROUP BY r.target_id`,
    [objectId],
  ),
})

export interface GraphConnection {
  readonly source: string
  readonly target: string
  /** "block" when a block of the target is referenced. */
  readonly kind: "wiki" | "block"
}

let lastConnections = { text: "[]", list: [] as readonly GraphConnection[] }

/**
 * All links between objects, including those in the trash, which the views of the graph leave out.
 * The rows come as one text: to read tens of thousands of them one by one after every save would
 * slow down typing.
 */
export const graphConnections = async (): Promise<{
  connections: readonly GraphConnection[]
}> => {
  const { text } = await syncDatabase.get<{ text: string }>(
    `SELECT json_group_array(json_array(source, target, kind)) AS text FROM (
      SELECT DISTINCT r.object_id AS source, r.target_object_id AS target,
        iif(r.target_type = 'object', 'wiki', 'block') AS kind
      FROM refs r JOIN objects o ON o.id = r.object_id
      WHERE ${inNotes} AND r.target_object_id IS NOT NULL ORDER BY source, target, kind
    )`,
  )
  if (text !== lastConnections.text) {
    const rows = JSON.parse(text) as [string, string, GraphConnection["kind"]][]
    lastConnections = {
      text,
      list: rows.map(([source, target, kind]) => ({ source, target, kind })),
    }
  }
  return { connections: lastConnections.list }
}

/** In how many blocks each object uses each tag. */
export const tagRefs = async (): Promise<{
  rows: { target_id: string; object_id: string; n: number }[]
}> => ({
  rows: await syncDatabase.getAll(
    `SELECT r.target_id, r.object_id, count(DISTINCT r.block_id) AS n
    FROM ${liveRefs} JOIN objects tag ON tag.id = r.target_id AND tag.class_id = '${classIds.tag}'
    WHERE r.target_type = 'object' GROUP BY r.target_id, r.object_id`,
  ),
})

/** The pairs of a target and an object, outside the targets, that links to it. */
export const linkingObjects = async ({
  targets,
}: {
  targets: readonly string[]
}): Promise<{ pairs: { target_id: string; object_id: string }[] }> => {
  if (targets.length === 0) return { pairs: [] }
  const pairs = await syncDatabase.getAll<{ target_id: string; object_id: string }>(
    `SELECT DISTINCT r.target_id, r.object_id FROM ${liveRefs}
    WHERE ${inNotes} AND r.target_type = 'object' AND r.target_id ${inIds}
      AND r.object_id NOT ${inIds}
    ORDER BY r.target_id, r.object_id`,
    [idList(targets), idList(targets)],
  )
  return { pairs }
}

const sourceBodies = 50

export interface LinkingBlockRows {
  readonly rows: HitBlockRow[]
  /** Linking notes whose text isn't on this device, with the number of their linking blocks. */
  readonly absent: { readonly id: string; readonly n: number }[]
}

interface LinkingBlocksRead {
  /** Linking notes that the user is about to see, and whose text is therefore fetched first. */
  readonly shownSources?: readonly string[]
  /** Doesn't fetch any texts, and so answers without the network. */
  readonly atOnce?: boolean
}

/**
 * Fetches the texts of the linking notes that were changed last, and of those that the user is
 * about to see.
 */
const fetchSources = async (
  condition: string,
  params: readonly string[],
  shownSources: readonly string[],
): Promise<void> => {
  const sources = await takeTurn(() =>
    syncDatabase.getAll<{ id: string }>(
      `SELECT r.object_id AS id FROM ${liveRefs} WHERE ${condition}
      GROUP BY r.object_id ORDER BY max(o.updated_at) DESC LIMIT ?`,
      [...params, sourceBodies],
    ),
  )
  const sourceIds = sources.map(({ id }) => id)
  if (inAnyShell()) subscribeBodiesLater([...shownSources, ...sourceIds], { retell: true })
  else await Promise.all([waitForBodies(shownSources), waitForBodies(sourceIds, { extra: true })])
}

/** The blocks that link to a target, each with the chain of blocks above it. */
const backlinkRows = async (
  type: "object" | "block",
  targetIds: readonly string[],
  { shownSources = [], atOnce = false }: LinkingBlocksRead,
): Promise<LinkingBlockRows> => {
  const condition = `r.target_type = ? AND r.target_id ${inIds}`
  const params = [type, idList(targetIds)]
  if (!atOnce) await fetchSources(condition, params, shownSources)

  const [rows, absent] = await takeTurn(() =>
    Promise.all([
      syncDatabase.getAll<Record<string, unknown>>(
        // The path keeps the query from going round for ever, if two devices have put two blocks
        // under each other.
        `WITH RECURSIVE chain (hit, id, depth, path) AS (
          SELECT DISTINCT r.block_id, r.block_id, 0, r.block_id FROM ${liveRefs} WHERE ${condition}
          UNION ALL
          SELECT chain.hit, above.parent_id, chain.depth + 1, chain.path || above.parent_id
          FROM chain JOIN blocks above ON above.id = chain.id
          WHERE above.parent_id IS NOT NULL AND instr(chain.path, above.parent_id) = 0
        )
        SELECT ${blockColumns.map(name => `b.${name}`)}, chain.hit, chain.depth FROM chain JOIN blocks b ON b.id = chain.id
        ORDER BY chain.hit, chain.depth`,
        params,
      ),
      syncDatabase.getAll<{ id: string; n: number }>(
        `SELECT r.object_id AS id, count(DISTINCT r.block_id) AS n FROM ${liveRefs}
        WHERE ${condition} AND NOT EXISTS (SELECT 1 FROM blocks b WHERE b.object_id = r.object_id)
        GROUP BY r.object_id`,
        params,
      ),
    ]),
  )
  return {
    rows: rows.map(row => ({
      ...blockRowFromSql(row),
      hit: row.hit as string,
      depth: row.depth as number,
    })),
    // If the whole text is here without such a block, the note has just lost its links.
    absent: absent.filter(({ id }) => !bodyStreamHasSynced(id)),
  }
}

/** The blocks that link to an object. For a tag, `alsoIds` are its child tags. */
export const backlinks = async ({
  objectId,
  alsoIds = [],
  ...read
}: LinkingBlocksRead & { objectId: string; alsoIds?: readonly string[] }) => {
  if (!read.atOnce) await openedBodyArrives(objectId)
  return backlinkRows("object", [objectId, ...alsoIds], read)
}

export const blockBacklinks = ({ blockId, ...read }: LinkingBlocksRead & { blockId: string }) =>
  backlinkRows("block", [blockId], read)
