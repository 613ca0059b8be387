/*
 * Builds the menu of a note from the table of app commands. When the module loads, the rows meant
 * for this menu are sorted and split into groups. On render each row becomes an entry that finds
 * its behaviour in the commands under the same id. The layout row is the exception, as it has a
 * menu of its own, followed by the entries for hidden parts.
 */
import { Fragment } from "react"
import {
  type AppCommandId,
  type AppCommandRow,
  appCommandRows,
} from "#core/navigation/keys/commandTable.ts"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { useNoteLayout } from "#data/objects/noteLayouts.ts"
import { ConflictsDot } from "#history/ConflictsDot.tsx"
import { translate } from "#model/i18n/translate.ts"
import { hasParts } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { NoteLayoutMenu } from "#objects/page/NoteLayoutMenu.tsx"
import { openPartAndEdit } from "#outline/commands/partPanes.ts"
import { partIcons, partLabel } from "#outline/state/partDrawers.ts"
import { MenuItem, MenuLabel, MenuSeparator } from "#shared/controls/Menu.tsx"
import { groupBy } from "#shared/lib/groupBy.ts"
import { commands } from "../../commands/commands.ts"
import { wordCountLabel } from "./wordCount.ts"

/** A note and the pane that shows it. */
export interface ShownNote {
  readonly object: ObjectRecord
  readonly pane: string
}

interface CommandItemProps extends ShownNote {
  readonly id: AppCommandId
  readonly row: AppCommandRow
}

const CommandItem = ({ id, row, object, pane }: CommandItemProps) => {
  const { fits, hindrance, isOn, run } = commands[id]
  // Only a plain false removes the entry. A command without this check gives undefined here and is
  // offered for every note.
  if (fits?.(object) === false) return null
  // A hindered command stays visible but disabled, and the reason takes the place of the shortcut
  // as its hint.
  const reason = hindrance?.(object)
  // A table row with a place in this menu needs an icon, since rendering an undefined component
  // throws.
  const Icon = row.icon!
  const subject = { side: pane === "main" ? "main" : "panel", pane, note: object } as const
  // While the command is on, the palette's other label is used if there is one. Otherwise the
  // row's usual label stays.
  const otherLabel = isOn?.(subject) ? row.palette?.whenOn?.label : undefined
  return (
    <MenuItem
      destructive={id === "deleteNote"}
      disabled={Boolean(reason)}
      hint={reason ? translate(reason) : row.keys.length > 0 ? shortcutHint(id) : undefined}
      onSelect={() => void run(subject)}
    >
      <Icon aria-hidden />
      {translate(otherLabel ?? row.label)}
      {id === "noteHistory" && <ConflictsDot objectId={object.id} />}
    </MenuItem>
  )
}

/**
 * The command serves only to look up the shortcut shown as a hint; the click opens the part
 * directly.
 */
const writableParts = [
  { part: "agency", command: "pagePart2" },
  { part: "reference", command: "pagePart3" },
] as const

/**
 * Entries that begin another part of the note. Documents don't show empty parts, so they can't be
 * begun on the page.
 */
export const WritePartRows = ({ object, pane }: ShownNote) => {
  const layout = useNoteLayout(object.id)
  if (layout !== "document" || !hasParts(object.objectClassId)) return null
  return writableParts.map(({ part, command }) => {
    const Icon = partIcons[part]
    return (
      <MenuItem
        key={part}
        hint={shortcutHint(command)}
        onSelect={() => void openPartAndEdit(pane, object.id, part)}
      >
        <Icon aria-hidden />
        {translate("noteLayout.writePart", { part: partLabel(part) })}
      </MenuItem>
    )
  })
}

/**
 * A row without a place, or with place 0, is left out.
 */
const offered = appCommandRows
  .flatMap(([id, row]) => (row.noteMenu ? [{ id, row, place: row.noteMenu }] : []))
  .sort((a, b) => a.place - b.place)

/**
 * The tens of the place decide the group: 12 and 15 both give 1 and stand together, while 21 gives
 * 2 and falls into another group.
 */
const groups = [...groupBy(offered, ({ place }) => Math.floor(place / 10)).values()]

/** The menu with all actions on a note. */
export const NoteMenuList = (note: ShownNote) => (
  <>
    {groups.map((group, index) => (
      <Fragment key={index}>
        {group.map(({ id, row }) =>
          id === "noteLayout" ? (
            <Fragment key={id}>
              <NoteLayoutMenu object={note.object} />
              <WritePartRows {...note} />
            </Fragment>
          ) : (
            <CommandItem key={id} id={id} row={row} {...note} />
          ),
        )}
        <MenuSeparator />
      </Fragment>
    ))}
    <MenuLabel className="tabular-nums">{wordCountLabel(note.object.id, note.pane)}</MenuLabel>
  </>
)
