import {
  FileDown,
  Heading2,
  History,
  LayoutTemplate,
  type LucideIcon,
  Merge,
  Printer,
  TextSearch,
} from "lucide-react"
import { openMergePicker, templateSwitch } from "#core/navigation/dialogs/dialogStores.ts"
import type { ShortcutId } from "#core/navigation/keys/shortcutTable.ts"
import { openHistoryDialog } from "#history/historyDialog.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { hasNotes, hasParts } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { offersMerge } from "#model/snapshots/mergePlan.ts"
import { openPrintDialog } from "#print/printDialogStore.ts"

export interface NoteMenuAction {
  readonly label: MessageKey
  readonly icon: LucideIcon
  readonly shortcut?: ShortcutId
  /** Unless it is for notes of every class. */
  readonly can?: (object: Pick<ObjectRecord, "objectClassId">) => boolean
  /** Absent where it depends on the pane that shows the note. */
  readonly run?: (objectId: string) => unknown
}

const table = <Id extends string>(actions: Readonly<Record<Id, NoteMenuAction>>) => actions

/**
 * What can be done with a note as a whole. Its menu, the palette, the keys and the shells all take
 * label, icon and effect from here.
 */
export const noteMenuActions = table({
  template: {
    label: "templates.changeMenu",
    icon: LayoutTemplate,
    can: ({ objectClassId }) => hasNotes(objectClassId),
    run: templateSwitch.open,
  },
  merge: {
    label: "merge.menu",
    icon: Merge,
    shortcut: "pageMerge",
    can: offersMerge,
    run: openMergePicker,
  },
  tidy: {
    label: "tidyHeadings.menu",
    icon: Heading2,
    can: ({ objectClassId }) => hasParts(objectClassId),
    run: async id => (await import("./tidyHeadings.ts")).tidyHeadings(id),
  },
  find: { label: "noteFind.menu", icon: TextSearch, shortcut: "replaceInNote" },
  history: { label: "history.menu", icon: History, run: openHistoryDialog },
  export: {
    label: "export.noteMenu",
    icon: FileDown,
    run: async id => (await import("#exports/exportNote.ts")).exportNote(id),
  },
  print: { label: "print.menu", icon: Printer, shortcut: "printNote", run: openPrintDialog },
})

export type NoteMenuActionId = keyof typeof noteMenuActions
