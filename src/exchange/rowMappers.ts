import type { Block, BlockProps } from "#model/blocks/block.ts"
import { type BlockKind, kindHolds } from "#model/blocks/blockKinds.ts"
import { contentRefs } from "#model/content/contentText.ts"
import { repairTableProps } from "#model/kinds/table.ts"
import { cleanProperties } from "#model/links/iconsAndCovers.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { sameBlockData } from "#model/snapshots/mergePlan.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { readStoredContent } from "../model/content/storedContent.ts"
import { type ValueColumn, valueColumns } from "./syncedTables.ts"

/** An object as the data operations pass it: the columns of its row, times in milliseconds. */
export interface ObjectRow
  extends Readonly<
    Record<Exclude<ValueColumn<"objects">, "class_id" | "deleted_at">, string | null>
  > {
  readonly id: string
  readonly title: string
  readonly object_class_id: string
  /** JSON text. */
  readonly properties: string
  readonly created_at: number
  readonly last_updated: number
  readonly deleted_at: number | null
}

/** A block as the data operations pass it: the columns of its row, times in milliseconds. */
export interface BlockRow extends Readonly<Record<ValueColumn<"blocks">, string | null>> {
  readonly id: string
  readonly object_id: string
  readonly part: string
  readonly parent_id: string | null
  readonly sort_key: string
  /** JSON text, as are the `props`. */
  readonly content: string
  readonly kind: string
  readonly props: string | null
  readonly collapsed: 0 | 1
  readonly created_at: number
  readonly last_updated: number
}

/** A row of a search or backlink answer: a block that matched, or one of its ancestors. */
export interface HitBlockRow extends BlockRow {
  /** The block that matched. */
  readonly hit: string
  /** 0 for the hit itself, 1 for its parent, and so on. */
  readonly depth: number
}

/** Cuts microseconds off, which the server's times may have and some browsers can't parse. */
export const isoToMs = (text: string | null | undefined): number | null =>
  text ? Date.parse(text.replace(/(\.\d{3})\d+/, "$1")) : null

export const msToIso = <Ms extends number | null>(ms: Ms): Ms extends null ? null : string =>
  (ms === null ? null : new Date(ms).toISOString()) as Ms extends null ? null : string

export const nowIso = (): string => msToIso(Date.now())

/** A string is taken for JSON text already and stays as it is. */
export const toJsonText = (value: unknown): string | null =>
  value === null || value === undefined
    ? null
    : typeof value === "string"
      ? value
      : JSON.stringify(value)

/**
 * The JSON text to store: the old one if both hold the same data in another order of members, so that
 * rewriting equal data uploads nothing.
 */
export const keepEqualJsonText = <Next extends string | null>(
  stored: string | null | undefined,
  next: Next,
): Next | string => {
  if (!stored || !next || stored === next) return next
  try {
    return sameBlockData(JSON.parse(stored), JSON.parse(next)) ? stored : next
  } catch {
    return next
  }
}

type SqlRow = Readonly<Record<string, unknown>>

/** The columns that a query must select for `objectRowFromSql`. */
export const objectColumns = ["id", ...valueColumns("objects"), "created_at", "updated_at"]

export const objectRowFromSql = (row: SqlRow): ObjectRow => ({
  id: row.id as string,
  title: row.title as string,
  object_class_id: row.class_id as string,
  properties: (row.properties as string | null) ?? "{}",
  created_at: isoToMs(row.created_at as string | null) ?? 0,
  last_updated: isoToMs(row.updated_at as string | null) ?? 0,
  deleted_at: isoToMs(row.deleted_at as string | null),
})

/** The values that a device writes for an object. */
export const objectValues = (row: ObjectRow): Record<ValueColumn<"objects">, string | null> => ({
  title: row.title,
  class_id: row.object_class_id,
  properties: row.properties,
  deleted_at: msToIso(row.deleted_at),
})

export const objectFromRow = (row: ObjectRow): ObjectRecord => ({
  id: row.id,
  title: row.title,
  objectClassId: row.object_class_id,
  properties: cleanProperties(JSON.parse(row.properties || "{}")),
  createdAt: row.created_at,
  lastUpdated: row.last_updated,
  ...(row.deleted_at !== null && { deletedAt: row.deleted_at }),
})

export const objectToRow = (object: ObjectRecord): ObjectRow => ({
  id: object.id,
  title: object.title,
  object_class_id: object.objectClassId,
  properties: JSON.stringify(cleanProperties(object.properties)),
  created_at: object.createdAt,
  last_updated: object.lastUpdated,
  deleted_at: object.deletedAt ?? null,
})

/** The columns that a query must select for `blockRowFromSql`. */
export const blockColumns = [
  "id",
  ...valueColumns("blocks"),
  "collapsed",
  "created_at",
  "updated_at",
]

export const blockRowFromSql = (row: SqlRow): BlockRow => ({
  id: row.id as string,
  object_id: row.object_id as string,
  part: (row.part as string | null) ?? "notes",
  parent_id: (row.parent_id as string | null) ?? null,
  sort_key: row.sort_key as string,
  content: (row.content as string | null) ?? "[]",
  kind: (row.kind as string | null) ?? "text",
  props: (row.props as string | null) ?? null,
  collapsed: row.collapsed === 1 ? 1 : 0,
  created_at: isoToMs(row.created_at as string | null) ?? 0,
  last_updated: isoToMs(row.updated_at as string | null) ?? 0,
})

const readProps = ({ kind, props }: BlockRow): { readonly props?: BlockProps } => {
  const stored = parseJsonText(props)
  if (!isRecord(stored)) return {}
  return { props: kindHolds(kind, "cells") ? repairTableProps(stored) : stored }
}

export const blockFromRow = (row: BlockRow): Block => ({
  id: row.id,
  parentId: row.parent_id,
  sortKey: row.sort_key,
  content: readStoredContent(row.content),
  ...(row.kind && row.kind !== "text" && { kind: row.kind as BlockKind }),
  ...readProps(row),
  collapsed: row.collapsed === 1,
  createdAt: row.created_at,
  lastUpdated: row.last_updated,
})

export const blockToRow = (block: Block, objectId: string, part = "notes"): BlockRow => ({
  id: block.id,
  object_id: objectId,
  part,
  parent_id: block.parentId,
  sort_key: block.sortKey,
  content: JSON.stringify(block.content),
  kind: block.kind ?? "text",
  props: toJsonText(block.props),
  collapsed: block.collapsed ? 1 : 0,
  created_at: block.createdAt,
  last_updated: block.lastUpdated,
})

/** Reads a block from a server's answer. It counts as open, since each device folds blocks for itself. */
export const blockRowFromServer = (row: SqlRow): HitBlockRow => ({
  ...blockRowFromSql({
    ...row,
    content: toJsonText(row.content),
    props: toJsonText(row.props),
    collapsed: 0,
  }),
  hit: row.hit as string,
  depth: row.depth as number,
})

/** The ids of the blocks that these rows embed by reference. */
export const referencedBlockIds = (rows: Iterable<Pick<BlockRow, "content">>): string[] => {
  const ids = new Set<string>()
  for (const { content } of rows) {
    // Hardly any block has a reference, and parsing the others would take most of the time.
    if (!content.includes("blockRef")) continue
    for (const id of contentRefs(readStoredContent(content)).blocks) ids.add(id)
  }
  return [...ids]
}
