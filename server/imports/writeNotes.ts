/**
 * Writes imported notes like a device's upload, so that titles, links and history come out right. An import
 * changes a note that has text here already only by its text.
 */

import { sameStored } from "#exchange/mergeRow.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import { importClient } from "../history/historyPoints.ts"
import { redirectTarget } from "../links/redirects.ts"
import type { Row } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { accountSpaces } from "../store/ownRows.ts"
import { emptyRow } from "../upload/rowDraft.ts"
import { settleUpload } from "../upload/settleUpload.ts"
import { applied } from "../upload/uploadProtocol.ts"
import { createUpload, isObjectLive, isObjectThere, type Upload } from "../upload/uploadSession.ts"
import {
  type ImportedLine,
  isOnlyTextChanged,
  keepLastImport,
  type LastImport,
} from "./importedLines.ts"
import type { NamedObject } from "./importNames.ts"
import { mergeLines } from "./mergeLines.ts"

export interface NewNote extends NamedObject {
  /** ISO text, if the note itself says when it was written. */
  readonly createdAt?: string
  /** ISO text. */
  readonly changedAt: string
  /** Whether the note comes back if somebody has deleted it here. */
  readonly comesBack?: boolean
}

/** The text of a note of this import, or of a day's note that may exist already. */
export interface NewBody {
  readonly objectId: string
  /** Tags that are added to those of the day's note. */
  readonly dayTags?: readonly string[]
  /** The layout of the day's note if these are its first lines. */
  readonly dayLayout?: "document" | null
  readonly lines: readonly ImportedLine[]
  /** The same in each import of the file. Not given for texts that aren't imported again. */
  readonly fileId?: string
  /** The ids of other files in the same note. */
  readonly besides?: readonly string[]
}

export interface ImportBatch {
  /** Null for notes that the server writes itself, such as guides. */
  readonly jobId: string | null
  readonly spaceId: string
  readonly notes: readonly NewNote[]
  readonly bodies: readonly NewBody[]
  /** Deleted notes and tags that the texts name. They come back if a new line links to them. */
  readonly linked?: readonly NewNote[]
  /** The ids of tags that stand for folders. */
  readonly folders?: readonly string[]
}

const propertiesOf = (row: Row): Readonly<Record<string, unknown>> => {
  const properties = parseJsonText(String(row.properties))
  return isRecord(properties) ? properties : {}
}

const writeObject = (upload: Upload, batch: ImportBatch, note: NewNote): void => {
  const { rows, store, titledBy, outcomes } = upload
  const here = rows.read("objects", note.id)
  const inTrash = isObjectThere(here) ? here : null
  if (redirectTarget(rows, note.id) !== null) return
  if (isObjectLive(here)) {
    if (isOnlyTextChanged(store, here.id)) return
    const properties = JSON.stringify({ ...propertiesOf(here), ...note.properties })
    const created_at = note.createdAt ?? here.created_at ?? null
    const next = { ...here, class_id: note.classId, properties, created_at }
    if (Object.entries(next).every(([name, value]) => sameStored(here[name], value))) return
    rows.write("objects", next)
    return
  }
  if (here && !note.comesBack) return
  const created: Row = {
    ...emptyRow("objects", note.id),
    space_id: batch.spaceId,
    title: note.title,
    class_id: note.classId,
    properties: JSON.stringify(note.properties),
    import_job_id: batch.jobId,
    created_at: note.createdAt ?? note.changedAt,
    updated_at: note.changedAt,
  }
  rows.write("objects", inTrash ? { ...inTrash, deleted_at: null } : created)
  titledBy.set(note.id, { index: outcomes.length, isNew: true })
  outcomes.push(applied)
}

const changeDay = ({ rows }: Upload, noteId: string, added: readonly string[], layout: unknown) => {
  const note = rows.read("objects", noteId)
  if (!isObjectLive(note) || (added.length === 0 && !layout)) return
  const { tags: present, ...others } = propertiesOf(note)
  const tags = [...new Set([...(Array.isArray(present) ? present : []), ...added])]
  const values = { ...(layout ? { layout } : {}), ...others, ...(tags.length > 0 && { tags }) }
  rows.write("objects", { ...note, properties: JSON.stringify(values) })
}

const markFolders = ({ rows }: Upload, { folders = [] }: ImportBatch): void => {
  for (const id of folders) {
    const tag = rows.read("objects", id)
    if (!isObjectLive(tag) || propertiesOf(tag).folder) continue
    const properties = JSON.stringify({ ...propertiesOf(tag), folder: true })
    rows.write("objects", { ...tag, properties })
  }
}

/** Returns the lines for the next import. */
function* writeBody(upload: Upload, { notes }: ImportBatch, body: NewBody) {
  const { rows } = upload
  const { dayTags = [], dayLayout } = body
  const objectId = redirectTarget(rows, body.objectId) ?? body.objectId
  const merged = yield* mergeLines(upload, { ...body, objectId })
  const { isChanged, isFirst, isNewFile, brought } = merged
  // A day can have several files, and text of its own. The tags of each come once.
  if (isFirst || isNewFile) changeDay(upload, objectId, dayTags, isFirst ? dayLayout : null)
  const changedAt = notes.find(({ id }) => id === objectId)?.changedAt
  const note = rows.read("objects", objectId)
  if (isChanged && note && changedAt !== undefined && changedAt > String(note.updated_at)) {
    rows.write("objects", { ...note, updated_at: changedAt })
  }
  return brought
}

/** Brings back the deleted notes and tags to which new text links. */
const writeLinked = (upload: Upload, batch: ImportBatch): void => {
  const { linked = [] } = batch
  if (linked.length === 0) return
  const textOf = (row: Row | undefined) => `${row?.content} ${row?.props} ${row?.properties}`
  const changes = (["blocks", "objects"] as const).flatMap(table => upload.rows.changes(table))
  const texts = changes.map(({ before, after }) => [textOf(before), textOf(after)] as const)
  for (const note of linked) {
    const isNew = texts.some(
      ([before, after]) => after.includes(note.id) && !before.includes(note.id),
    )
    if (isNew) writeObject(upload, batch, { ...note, comesBack: true })
  }
}

/**
 * Writes a batch of imported notes in steps. If the server ends in between, the import begins again and
 * writes the missing notes.
 */
export function* writeNotes(store: Store, userId: string, batch: ImportBatch): Steps<void> {
  const upload = createUpload({
    store,
    clientId: importClient,
    now: new Date().toISOString(),
    historyKind: batch.jobId === null ? "seed" : "import",
    quiet: true,
    ...accountSpaces(store, userId),
  })
  for (const note of batch.notes) writeObject(upload, batch, note)
  markFolders(upload, batch)
  const files: (readonly [fileId: string, brought: LastImport])[] = []
  for (const body of batch.bodies) {
    const brought = yield* writeBody(upload, batch, body)
    if (body.fileId !== undefined) files.push([body.fileId, brought])
    yield
  }
  writeLinked(upload, batch)
  yield* settleUpload(upload)
  for (const [fileId, brought] of files) keepLastImport(store, fileId, brought)
}
