import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import {
  effectiveLayout,
  type NoteLayout,
  noteLayoutDefaults,
  ownLayout,
  typeLayout,
} from "#data/objects/noteLayouts.ts"
import { readCover, readIcon } from "#model/links/iconsAndCovers.ts"
import { hasParts } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { type NoteMenuActionId, noteMenuActions } from "../../noteActions/noteActions.ts"

/** What the menu of a page says and offers, for the shells that draw it themselves. */
interface ShellPageInfo {
  readonly title: string
  /** The day of a daily note. */
  readonly date: string | null
  readonly deleted: boolean
  readonly canTemplate: boolean
  readonly canMerge: boolean
  readonly canTidy: boolean
  readonly hasParts: boolean
  readonly hasIcon: boolean
  readonly hasCover: boolean
  readonly layout: NoteLayout
  /** Null while the note follows its class. */
  readonly ownLayout: NoteLayout | null
  readonly defaultLayout: NoteLayout
  readonly updatedAt: number
}

/** In the trash nothing can be done with a note as a whole. */
export const canRunNoteAction = (object: ObjectRecord, id: NoteMenuActionId): boolean => {
  const { can }: { can?: (object: ObjectRecord) => boolean } = noteMenuActions[id]
  return isLive(object) && (can?.(object) ?? true)
}

export const shellPageInfo = (object: ObjectRecord): ShellPageInfo => {
  const defaults = noteLayoutDefaults.get()
  return {
    title: object.title,
    date: dailyNoteDay(object),
    deleted: !isLive(object),
    canTemplate: canRunNoteAction(object, "template"),
    canMerge: canRunNoteAction(object, "merge"),
    canTidy: canRunNoteAction(object, "tidy"),
    hasParts: hasParts(object.objectClassId),
    hasIcon: readIcon(object) !== undefined,
    hasCover: readCover(object) !== undefined,
    layout: effectiveLayout(object, defaults),
    ownLayout: ownLayout(object),
    defaultLayout: typeLayout(defaults, object.objectClassId),
    updatedAt: object.lastUpdated,
  }
}
