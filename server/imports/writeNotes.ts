/** Writes imported notes as a device would, so that titles, links and history come out right. */
import { blockIdFor } from "#exchange/deterministicIds.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { keysBetween } from "#model/blocks/orderKeys.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { redirectTarget } from "../links/redirects.ts"
import type { Store } from "../store/openStore.ts"
import { reachOf } from "../store/ownRows.ts"
import { emptyRow } from "../upload/rowDraft.ts"
import { settleUpload } from "../upload/settleUpload.ts"
import { keyAtEnd } from "../upload/siblings.ts"
import { applied } from "../upload/uploadProtocol.ts"
import { createUpload, isObjectLive, isRowThere, type Upload } from "../upload/uploadSession.ts"
import type { NamedObject } from "./importNames.ts"

export interface NewNote extends NamedObject {
  /** ISO text. */
  readonly changedAt: string
}

/** Blocks for a note of the same import or for one that was here. */
export interface NewBody {
  readonly objectId: string
  /** Says where they come from. */
  readonly origin: string
  /** They go below what a day's note has, unless an earlier import brought them. */
  readonly isDay: boolean
  /** They join those that the day's note has. */
  readonly dayTags?: readonly string[]
  readonly blocks: readonly BlockSpec[]
}

export interface ImportBatch {
  /** Null for notes that the server itself has written. */
  readonly jobId: string | null
  readonly spaceId: string
  readonly notes: readonly NewNote[]
  readonly bodies: readonly NewBody[]
}

export interface Renamed {
  readonly from: string
  readonly to: string
}

/** False for a note that an earlier import brought; what became of it since is the user's. */
const writeObject = (upload: Upload, batch: ImportBatch, note: NewNote): boolean => {
  const { rows, titledBy, outcomes, now } = upload
  const isKnown = isObjectLive(rows.read("objects", note.id))
  if (isKnown || redirectTarget(rows, note.id) !== null) return false
  // It comes back from the trash as it was written, not with two texts.
  for (const block of rows.blocksBy("object_id", note.id)) {
    rows.write("blocks", { ...block, deleted_at: now })
  }
  rows.write("objects", {
    ...emptyRow("objects", note.id),
    space_id: batch.spaceId,
    title: note.title,
    class_id: note.classId,
    properties: JSON.stringify(note.properties),
    import_job_id: batch.jobId,
    created_at: note.changedAt,
    updated_at: note.changedAt,
  })
  titledBy.set(note.id, { index: outcomes.length, isNew: true })
  outcomes.push(applied)
  return true
}

const addTags = ({ rows }: Upload, noteId: string, added: readonly string[]): void => {
  const note = rows.read("objects", noteId)
  const properties = parseJsonText(String(note?.properties))
  if (!isObjectLive(note) || !isRecord(properties)) return
  const tags = new Set([...(Array.isArray(properties.tags) ? properties.tags : []), ...added])
  rows.write("objects", { ...note, properties: JSON.stringify({ ...properties, tags: [...tags] }) })
}

const writeBody = (upload: Upload, { spaceId }: ImportBatch, body: NewBody): void => {
  const { rows } = upload
  const { objectId, origin } = body
  const context = { objectId, part: "notes", templateLabel: "import", salt: origin }
  const first = rows.read("blocks", body.blocks[0]?.id ?? blockIdFor(context, "0"))
  // What was deleted there since stays deleted.
  if (body.isDay && first?.object_id === objectId) return
  if (body.dayTags?.length) addTags(upload, objectId, body.dayTags)
  const place = (specs: readonly BlockSpec[], parentId: string | null, above: string): void => {
    const keys = parentId === null ? [] : keysBetween(null, null, specs.length)
    specs.forEach((spec, index) => {
      const path = `${above}${index}`
      const wanted = spec.id ?? blockIdFor(context, path)
      // Two files can hold a block of one id.
      const isTaken = rows.isTaken("blocks", wanted) || isRowThere(rows.read("blocks", wanted))
      const id = isTaken ? blockIdFor(context, `${path}+`) : wanted
      rows.write("blocks", {
        ...emptyRow("blocks", id),
        space_id: spaceId,
        object_id: objectId,
        parent_id: parentId,
        sort_key: keys[index] ?? keyAtEnd(rows, objectId, "notes"),
        part: "notes",
        kind: spec.kind ?? "text",
        content: JSON.stringify(spec.content),
        props: spec.props ? JSON.stringify(spec.props) : null,
      })
      place(spec.children ?? [], id, `${path}.`)
    })
  }
  place(body.blocks, null, "")
}

/** All of it or nothing. Answers the titles that were taken. */
export const writeNotes = (store: Store, userId: string, batch: ImportBatch): Renamed[] =>
  store.transaction(() => {
    const upload = createUpload({
      store,
      clientId: "import",
      now: new Date().toISOString(),
      historyKind: batch.jobId === null ? "seed" : "import",
      quiet: true,
      ...reachOf(store, userId),
    })
    const written = new Set(
      batch.notes.filter(note => writeObject(upload, batch, note)).map(({ id }) => id),
    )
    for (const body of batch.bodies) {
      if (body.isDay || written.has(body.objectId)) writeBody(upload, batch, body)
    }
    settleUpload(upload)
    return batch.notes.flatMap(({ id, title }) => {
      const index = upload.titledBy.get(id)?.index
      const to = index === undefined ? undefined : upload.outcomes[index]?.renamedTo
      return to === undefined ? [] : [{ from: title, to }]
    })
  })
