import type { ZipFile } from "yazl"
import {
  createNoteWriter,
  type LibraryNote,
  type LibraryTexts,
  type LinePlace,
  noteFileTime,
} from "#exchange/library/libraryNotes.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { spaceTypes } from "../store/spaceTypes.ts"
import { addMadeFile, inChunks, type Library } from "./packageContent.ts"

/** Adds all notes outside of the trash as Markdown files. Each line is written when the package has reached it. */
export const addNoteFiles = (zip: ZipFile, library: Library): void => {
  const { db, spaceId, objects, files } = library
  const places = db.prepare<[string], LinePlace>(
    `SELECT id, object_id, coalesce(part, 'notes') AS part, parent_id, sort_key, coalesce(kind, 'text') AS kind
     FROM blocks WHERE object_id = ? AND deleted_at IS NULL ORDER BY id`,
  )
  const properties = db
    .prepare<[string], string>("SELECT properties FROM objects WHERE id = ?")
    .pluck()
  const block = db.prepare<[string, string], ReturnType<LibraryTexts["blockOf"]>>(
    `SELECT object_id, coalesce(kind, 'text') AS kind, coalesce(content, '[]') AS content, props
     FROM blocks WHERE id = ? AND space_id = ? AND deleted_at IS NULL`,
  )
  const { names, write } = createNoteWriter({
    objects,
    files,
    types: spaceTypes(library, spaceId),
    propertiesOf: id => properties.get(id),
    blockOf: id => block.get(id, spaceId),
  })
  const make = (object: LibraryNote) => inChunks(write(object, places.all(object.id)))
  const line = db.prepare("SELECT 1 FROM blocks WHERE object_id = ? AND deleted_at IS NULL")
  for (const [id, name] of names) {
    const object = objects.get(id)!
    // To other programs, and to another import, it would be a note beside the tag.
    if (object.class_id === classIds.tag && !line.get(id)) continue
    addMadeFile(zip, `notes/${name}.md`, () => make(object), noteFileTime(object))
  }
}
