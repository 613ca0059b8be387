/*
 * Describes the menu of a note as data: groups of items, each with its look, its conditions and
 * what it runs. Items taken from `noteMenuActions` go through `action`, which fits functions of an
 * object or its id to the `ShownNote` that a menu hands over. The others are written out in place.
 * Deleting goes through `throwAway`, which moves the note to the trash before it says anything.
 */
import { AppWindow, Link, type LucideIcon, MonitorSmartphone, Trash2 } from "lucide-react"
import type { ComponentType } from "react"
import type { ShortcutId } from "#core/navigation/keys/shortcutTable.ts"
import {
  appLinksAvailable,
  copyNoteAppLink,
  copyNoteWebLink,
  handOffAvailable,
  openInDesktopApp,
} from "#core/navigation/links/linkSharing.ts"
import { restoreObject, trashObject } from "#data/history/trash.ts"
import { noteLayoutOf } from "#data/objects/noteLayouts.ts"
import { ConflictsDot } from "#history/ConflictsDot.tsx"
import { toastFailure } from "#model/errors/issueText.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { openFindBar } from "../../keyboard/openFindBar.ts"
import {
  type NoteMenuAction,
  type NoteMenuActionId,
  noteMenuActions,
} from "../../noteActions/noteActions.ts"

/** A note as it stands in a pane. */
export interface ShownNote {
  readonly object: ObjectRecord
  readonly pane: string
}

export interface NoteMenuItem {
  readonly label: MessageKey
  readonly icon: LucideIcon
  readonly shortcut?: ShortcutId
  readonly destructive?: boolean
  /** Unless it is always offered. */
  readonly isOffered?: (note: ShownNote) => boolean
  /** Why it can't be done with this note now. */
  readonly hindrance?: (note: ShownNote) => MessageKey | null
  /** Stands at the end of the row. */
  readonly Mark?: ComponentType<{ readonly objectId: string }>
  /**
   * The result is unknown, so plain functions and those that answer a promise both fit.
   */
  readonly run: (note: ShownNote) => unknown
}

/**
 * Label, icon and the rest of the look are copied from the entry, then `more` may add a hindrance
 * or a mark. `can` and `run` are taken out first, because they expect other arguments than an
 * item's functions do.
 */
const action = (
  id: NoteMenuActionId,
  more: Pick<NoteMenuItem, "hindrance" | "Mark"> = {},
): NoteMenuItem => {
  const { can, run, ...look }: NoteMenuAction = noteMenuActions[id]
  return {
    ...look,
    ...more,
    // An entry without `can` is always offered. A `can` that answers false stays false, since `??`
    // replaces only null and undefined.
    isOffered: ({ object }) => can?.(object) ?? true,
    run: ({ object }) => run?.(object.id),
  }
}

/**
 * The messages wait for `trashObject`. If it fails, none appears and the error goes on to the
 * caller's catch. Classes other than databases and daily notes are trashed without a message from
 * here.
 */
const throwAway = async ({ id, objectClassId }: ObjectRecord): Promise<void> => {
  await trashObject(id)
  if (objectClassId === classIds.database) showToast(translate("database.trashed"))
  // The journal goes on showing the day, without a word about the note that was there.
  if (objectClassId === classIds.dailyNote) {
    // Undo runs long after `throwAway` has ended, so the catch in the menu can't reach its failure
    // and it needs its own.
    const run = () => void restoreObject(id).catch(toastFailure)
    const action = { label: translate("registry.undo"), run }
    showToast(translate("batchTrash.done", { count: 1 }), { duration: 8000, action })
  }
}

/** The menu of a note in display order; a null stands for the choice of its layout. */
export const noteMenuGroups: readonly (readonly (NoteMenuItem | null)[])[] = [
  [
    action("template"),
    action("merge"),
    action("tidy", {
      // The layout is looked up when the menu asks, not when this list is built, so a change of
      // layout counts the next time.
      hindrance: ({ object }) =>
        noteLayoutOf(object.id) === "document" ? "tidyHeadings.outlineOnlyShort" : null,
    }),
    {
      label: "appLinks.copyLink",
      icon: Link,
      shortcut: "copyNoteLink",
      run: ({ object }) => copyNoteWebLink(object.id),
    },
    {
      label: "appLinks.copyAppLink",
      icon: MonitorSmartphone,
      isOffered: appLinksAvailable,
      run: ({ object }) => copyNoteAppLink(object.id),
    },
    {
      label: "appLinks.openInApp",
      icon: AppWindow,
      isOffered: handOffAvailable,
      run: ({ object }) => openInDesktopApp(object.id),
    },
  ],
  [
    {
      ...noteMenuActions.find,
      // Stands after the spread, so it wins over any `run` of the shared entry. The find bar needs
      // the pane, which `action` doesn't pass on; whatever isn't "main" counts as the panel.
      run: ({ pane }) => openFindBar(pane === "main" ? "main" : "panel", true),
    },
    null,
    action("history", { Mark: ConflictsDot }),
    action("export"),
    action("print"),
    {
      label: "blockMenu.delete",
      icon: Trash2,
      destructive: true,
      // Takes the whole object rather than its id, because the class decides about the message.
      run: ({ object }) => throwAway(object).catch(toastFailure),
    },
  ],
]
