import type { ZipFile } from "yazl"
import { createNoteWriter, type LibraryNote, noteFileTime } from "#exchange/library/libraryNotes.ts"
import { blockColumns, blockRowFromSql } from "#exchange/rowMappers.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { Row } from "../store/buckets.ts"
import { spaceTypes } from "../store/spaceTypes.ts"
import { addMadeFile, type Library } from "./packageContent.ts"

interface ReferencedBlock {
  readonly object_id: string
  readonly kind: string
  readonly content: string
}

/** Adds all notes outside of the trash as Markdown files. Each is written when the package has reached it. */
export const addNoteFiles = (zip: ZipFile, library: Library): void => {
  const { db, spaceId, objects, files } = library
  // The server has no such column, since each device folds blocks for itself.
  const columns = blockColumns.filter(column => column !== "collapsed")
  const blocks = db.prepare<[string], Row>(
    `SELECT ${columns.join(", ")} FROM blocks WHERE object_id = ? AND deleted_at IS NULL ORDER BY id`,
  )
  const properties = db
    .prepare<[string], string>("SELECT properties FROM objects WHERE id = ?")
    .pluck()
  const referenced = db.prepare<[string, string], ReferencedBlock>(
    "SELECT object_id, kind, content FROM blocks WHERE id = ? AND space_id = ? AND deleted_at IS NULL",
  )
  const { names, write } = createNoteWriter({
    objects,
    files,
    types: spaceTypes(library, spaceId),
    propertiesOf: id => properties.get(id),
    blockOf: id => referenced.get(id, spaceId),
  })
  function* make(object: LibraryNote): Generator<Buffer> {
    yield Buffer.from(write(object, blocks.all(object.id).map(blockRowFromSql)))
  }
  const line = db.prepare("SELECT 1 FROM blocks WHERE object_id = ? AND deleted_at IS NULL")
  for (const [id, name] of names) {
    const object = objects.get(id)!
    // To other programs, and to another import, it would be a note beside the tag.
    if (object.class_id === classIds.tag && !line.get(id)) continue
    addMadeFile(zip, `notes/${name}.md`, () => make(object), noteFileTime(object))
  }
}
