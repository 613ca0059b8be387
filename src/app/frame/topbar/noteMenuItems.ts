import {
  AppWindow,
  LayoutTemplate,
  Link,
  type LucideIcon,
  Merge,
  MonitorSmartphone,
  TextSearch,
  Trash2,
} from "lucide-react"
import { openMergePicker, templateSwitch } from "#core/navigation/dialogs/dialogStores.ts"
import type { ShortcutId } from "#core/navigation/keys/shortcutTable.ts"
import {
  appLinksAvailable,
  copyNoteAppLink,
  copyNoteWebLink,
  handOffAvailable,
  openInDesktopApp,
} from "#core/navigation/links/linkSharing.ts"
import { trashObject } from "#data/history/trash.ts"
import { toastFailure } from "#model/errors/toastFailure.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { hasNotes } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { offersMerge } from "#model/snapshots/mergePlan.ts"
import { openFindBar } from "../../keyboard/openFindBar.ts"
import { hasScreen } from "../hasScreen.ts"

/** A note as it stands in a pane. */
export interface ShownNote {
  readonly object: ObjectRecord
  readonly pane: string
}

interface NoteMenuItem {
  readonly label: MessageKey
  readonly icon: LucideIcon
  readonly shortcut?: ShortcutId
  readonly destructive?: boolean
  /** Unless it is always offered. */
  readonly isOffered?: (note: ShownNote) => boolean
  readonly run: (note: ShownNote) => unknown
}

/** The menu of a note in display order, a line between the groups. */
export const noteMenuGroups: readonly (readonly NoteMenuItem[])[] = [
  [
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
      label: "templates.changeMenu",
      icon: LayoutTemplate,
      isOffered: ({ object }) => hasNotes(object.objectClassId),
      run: ({ object }) => templateSwitch.open(object.id),
    },
    {
      label: "merge.menu",
      icon: Merge,
      shortcut: "pageMerge",
      isOffered: ({ object }) => offersMerge(object),
      run: ({ object }) => openMergePicker(object.id),
    },
    {
      label: "noteFind.menu",
      icon: TextSearch,
      shortcut: "replaceInNote",
      run: ({ pane }) => openFindBar(pane === "main" ? "main" : "panel", true),
    },
  ],
  [
    {
      label: "blockMenu.delete",
      icon: Trash2,
      destructive: true,
      // Without a trash to look into there would be no way back.
      isOffered: () => hasScreen("/trash"),
      run: ({ object }) => trashObject(object.id).catch(toastFailure),
    },
  ],
]
