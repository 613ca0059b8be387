/** Changes of this account that the server has refused, and their descriptions. */
import { queuedSql } from "#data/store/dataStore.ts"
import { idList, inIds } from "#data/store/rowReads.ts"
import { watchTable } from "#data/sync/syncDatabase.ts"
import { isoToMs, nowIso } from "#exchange/rowMappers.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { repairContent } from "#model/content/storedContent.ts"
import { type Issue, makeIssue } from "#model/errors/appError.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { textOf } from "#shared/lib/textOf.ts"

type Json = Readonly<Record<string, unknown>>

/**
 * A row as the query in loadRejectedChanges selects it, which is why the names are those of the
 * columns.
 */
interface RejectedChangeRecord {
  readonly id: string
  /** `objects`, `blocks`, `atomic` or the name of another table. */
  readonly table_name: string
  /**
   * May be null, as for an atomic change, which names its rows inside the payload.
   */
  readonly row_id: string | null
  /** The change as JSON text. */
  readonly payload: unknown
  readonly reason: string | null
  readonly created_at: string | null
}

export interface RejectedChangeView {
  readonly id: string
  /** In epoch milliseconds; 0 if unknown. */
  readonly at: number
  /**
   * As stored, or empty if the row has none. rejectedReasonIssue turns it into a message.
   */
  readonly reason: string
  /**
   * The parsed payload, or an empty object if it was missing or unreadable.
   */
  readonly raw: unknown
  readonly what: Issue
  /** Texts in the change, which may not exist anywhere else. */
  readonly texts: readonly string[]
  /** The note that was changed, if it is loaded. */
  readonly objectId?: string
}

/**
 * What the descriptions need to know about the present. Passing it in keeps them free of database
 * access.
 */
interface RejectedContext {
  readonly objects: { readonly get: (id: string) => ObjectRecord | undefined }
  /** Finds the note of a block on this device. */
  readonly objectOfBlock: (blockId: string) => string | undefined
}

const rejectedReasons: Readonly<Record<string, MessageKey>> = {
  name_conflict: "pending.reason.name_conflict",
  edited_elsewhere: "pending.reason.edited_elsewhere",
  invalid_parent: "pending.reason.invalid_parent",
  cycle: "pending.reason.cycle",
  object_not_found: "pending.reason.object_not_found",
  block_not_found: "pending.reason.block_not_found",
  not_found: "pending.reason.not_found",
  forbidden_space: "pending.reason.forbidden_space",
  forbidden: "pending.reason.forbidden",
  too_large: "pending.reason.too_large",
  name_too_long: "pending.reason.name_too_long",
  server_error: "pending.reason.server_error",
}

/**
 * Gives the message for a reason. An unknown one is shown as it is after trimming, so " quota "
 * becomes "quota" and an empty one "?". The check for own keys keeps a reason such as
 * "constructor" from finding an inherited property.
 */
export const rejectedReasonIssue = (reason: string): Issue => {
  const code = reason.trim()
  return Object.hasOwn(rejectedReasons, code)
    ? makeIssue(rejectedReasons[code]!)
    : makeIssue("pending.reason.other", { v0: code || "?" })
}

/**
 * Accepts JSON text as well as values that are already parsed. It is used for the whole payload
 * and again for a block's content, which can be JSON text inside that payload.
 */
const payloadJson = (value: unknown): unknown => {
  if (typeof value !== "string") return value ?? {}
  try {
    return JSON.parse(value)
  } catch {
    // A broken payload must not keep the rest of the list from being shown, so it is described
    // like an empty one.
    return {}
  }
}

const record = (value: unknown): Json => (isRecord(value) ? value : {})

/**
 * The plain text of a block's content, or an empty string if the change has no content list, as
 * when a block was only moved. Callers filter the empty ones out.
 */
const payloadBlockText = (data: Json): string => {
  const content = payloadJson(data.content)
  return Array.isArray(content) ? contentPlainText(repairContent(content)).trim() : ""
}

/**
 * In "about" is the id of the note as far as it is known. It stays unchecked here, and
 * toRejectedChangeView drops it if no such note is loaded.
 */
type Description = Pick<RejectedChangeView, "what" | "texts"> & { readonly about?: unknown }

const describeAtomic = (payload: Json, { objects }: RejectedContext): Description => {
  // An entry that is no record becomes an empty one instead of being dropped, so the count still
  // covers it.
  const ops = (Array.isArray(payload.ops) ? payload.ops : []).map(record)
  // An entry names its table in "table" or in "type". For the note to open, the first one that is
  // loaded is taken.
  const of = (name: string) => ops.filter(op => (op.table ?? op.type) === name)
  return {
    what: makeIssue("pending.what.atomic", { count: ops.length }),
    texts: of("blocks")
      .map(({ data }) => payloadBlockText(record(data)))
      .filter(text => text),
    about: of("objects")
      .map(({ id }) => id)
      .find(id => objects.get(String(id))),
  }
}

/**
 * Tries creation, then renaming, then the general cases. The title shown in those is the present
 * one, else the one sent, else the one from before, so deleting an unloaded note with the earlier
 * title "Old" is still told as "Old".
 */
const describeObject = (
  { row_id: id }: RejectedChangeRecord,
  payload: Json,
  { objects }: RejectedContext,
): Description => {
  const data = record(payload.data)
  const title = textOf(data.title)
  const object = objects.get(id ?? "")
  const present = object?.title ?? ""
  const texts = typeof data.title === "string" ? [title] : []
  const describe = (code: MessageKey, params: Json): Description => ({
    what: makeIssue(code, params),
    texts,
    about: id,
  })
  // A PUT for a note that is loaded isn't a creation, so it goes on to the checks below.
  if (payload.op === "PUT" && !object) return describe("pending.what.create", { v0: title })
  // Needs a present title that differs. If "Note" is loaded and "New" was sent, both are named;
  // sending "Note" again falls through.
  if (texts.length && present && title !== present) {
    return describe("pending.what.rename", { v0: present, v1: title })
  }
  const code = "deleted_at" in data ? "pending.what.trash" : "pending.what.object"
  // A deletion only contains the title from before.
  return describe(code, { v0: present || title || textOf(record(data.__before).title) })
}

const describeBlock = (
  { row_id: id }: RejectedChangeRecord,
  payload: Json,
  { objects, objectOfBlock }: RejectedContext,
): Description => {
  const data = record(payload.data)
  // The note that the payload names comes first. Many changes, such as edits of the content, may
  // not name it, so the block's place on this device is the second source.
  const named = typeof data.object_id === "string" ? objects.get(data.object_id) : undefined
  const object = named ?? objects.get(objectOfBlock(id ?? "") ?? "")
  return {
    what: makeIssue("pending.what.block", { v0: object?.title ?? "" }),
    texts: [payloadBlockText(data)].filter(text => text),
    about: object?.id,
  }
}

const describe = (row: RejectedChangeRecord, raw: Json, context: RejectedContext): Description => {
  // This comes before the table checks, as the flag in the payload counts whatever table the row
  // names.
  if (row.table_name === "atomic" || raw.atomic === true) return describeAtomic(raw, context)
  if (row.table_name === "objects") return describeObject(row, raw, context)
  if (row.table_name === "blocks") return describeBlock(row, raw, context)
  return { what: makeIssue("pending.what.other"), texts: [] }
}

export const toRejectedChangeView = (
  row: RejectedChangeRecord,
  context: RejectedContext,
): RejectedChangeView => {
  const raw = payloadJson(row.payload)
  const { what, texts, about } = describe(row, record(raw), context)
  // A link to a note that isn't loaded would lead nowhere, so the id is left out then.
  const isThere = typeof about === "string" && context.objects.get(about) !== undefined
  return {
    id: row.id,
    at: isoToMs(row.created_at) || 0,
    reason: row.reason ?? "",
    raw,
    what,
    texts,
    ...(isThere && { objectId: about }),
  }
}

// Reading and settling refused changes

/** Newest first. */
export const loadRejectedChanges = async (
  objects: RejectedContext["objects"],
): Promise<readonly RejectedChangeView[]> => {
  const rows = await queuedSql.rows<RejectedChangeRecord>(
    `SELECT id, table_name, row_id, payload, reason, created_at FROM rejected_changes
     WHERE resolved_at IS NULL ORDER BY created_at DESC`,
  )
  // The notes of the blocks are looked up in one query for all rows, not one for each. A null id
  // becomes an empty string.
  const blockIds = rows.flatMap(row => (row.table_name === "blocks" ? [row.row_id ?? ""] : []))
  const places = blockIds.length
    ? await queuedSql.rows<{ id: string; object_id: string }>(
        `SELECT id, object_id FROM blocks WHERE id ${inIds}`,
        () => [idList(blockIds)],
      )
    : []
  const objectOfBlock = new Map(places.map(({ id, object_id }) => [id, object_id]))
  return rows.map(row =>
    toRejectedChangeView(row, { objects, objectOfBlock: id => objectOfBlock.get(id) }),
  )
}

/** Marks the changes as settled on all devices. They aren't sent again. */
export const discardRejectedChanges = async (ids: readonly string[]): Promise<void> => {
  // Without ids there is nothing to settle, so no write is queued.
  if (!ids.length) return
  // The condition on resolved_at keeps the first time for changes that were already settled.
  await queuedSql.execute(
    `UPDATE rejected_changes SET resolved_at = ? WHERE id ${inIds} AND resolved_at IS NULL`,
    () => [nowIso(), idList(ids)],
  )
}

export const watchRejectedChanges = (tell: () => unknown): (() => void) =>
  watchTable("rejected_changes", tell)
