/**
 * The folders of other applications are tags here. An import marks these tags, and an export makes folders
 * of them again.
 */
import { classIds, datedKeys } from "#model/objects/builtinClasses.ts"
import type { ObjectProperties } from "#model/objects/objectRecord.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { splitTitleSegments } from "#model/titles/titlePaths.ts"

/** The folders of a note's file and its name, without an ending. A title can name its folders itself. */
export const fileSteps = (title: string, folder = ""): readonly string[] => {
  const steps = splitTitleSegments(title).segments
  const folders = folder ? splitTitleSegments(folder).segments : []
  const isNamed =
    folders.length < steps.length &&
    folders.every((name, at) => titleKey(name) === titleKey(steps[at]!))
  return isNamed ? steps : [...folders, ...steps]
}

/** The folder of the notes in an exported library. */
export const exportFolder = "notes/"

/** Whether the files are the notes of an exported library. */
export const isExportedLibrary = (notePaths: readonly string[]): boolean =>
  notePaths.every(path => path.startsWith(exportFolder))

export interface FiledObject {
  readonly id: string
  readonly title: string
  readonly class_id: string
}

/** Returns the folder of each note, which is empty for most. Days have none: they are the journal. */
export const folderReader = (
  objects: Iterable<FiledObject>,
  propertiesOf: (objectId: string) => ObjectProperties,
): ((object: FiledObject) => string) => {
  const folders = new Map<string, string>()
  for (const { id, title, class_id: classId } of objects) {
    if (classId === classIds.tag && propertiesOf(id).folder) folders.set(id, title)
  }
  return ({ id, class_id: classId }) => {
    if (folders.size === 0 || classId === classIds.tag || datedKeys.has(classId)) return ""
    const { tags = [] } = propertiesOf(id)
    return folders.get(tags.find(tag => folders.has(tag)) ?? "") ?? ""
  }
}
