/** Exports a note as a Markdown file. */
import { loadedObject, markdownLookups } from "#data/objects/findObjects.ts"
import { noteLayoutOf } from "#data/objects/noteLayouts.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import { exportFileName } from "#model/kinds/svgImages.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { downloadTextFile } from "#shared/lib/downloads.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { objectToMarkdown } from "./noteMarkdown.ts"
import { readNoteRows, readReferencedRows, waitUntilWritten } from "./writtenNote.ts"

interface TextFile {
  readonly name: string
  readonly text: string
}

/** Null if the note doesn't exist. Fails if a part of it can't be read now. */
export const exportObjectMarkdown = async (objectId: string): Promise<TextFile | null> => {
  const language = currentLanguage()
  await waitUntilWritten()
  const object = loadedObject(objectId)
  if (!object) return null
  const rows = await readNoteRows(objectId)
  const referenced = await readReferencedRows(rows)
  const titleOf = markdownLookups.objectTitle
  const isDatabase = object.objectClassId === classIds.database
  // Only loaded for a database, since it needs all the code for lists of notes.
  const database = isDatabase
    ? await (await import("./databaseBlocks.ts")).databaseBlocks(object, { language, titleOf })
    : []
  const text = objectToMarkdown({
    object,
    database,
    rows,
    referenced,
    titleOf,
    isTag: markdownLookups.isTag,
    language,
    layout: noteLayoutOf(objectId),
  })
  return { name: exportFileName("", object.title, "untitled", "md"), text }
}

const exportNoteMarkdown = async (objectId: string): Promise<void> => {
  const file = await exportObjectMarkdown(objectId)
  if (!file) return
  downloadTextFile(file.name, file.text, "text/markdown;charset=utf-8")
  emitEvent("export.completed", { format: "markdown" })
}

/** Shows a message if there is no such note. */
export const exportNote = async (objectId: string | null | undefined): Promise<void> => {
  const object = objectId ? loadedObject(objectId) : undefined
  if (!object || !isLive(object)) {
    showToast(translate("export.noNote"))
    return
  }
  await exportNoteMarkdown(object.id).catch(toastFailure)
}
