/*
 * Adds menu rows that open a part of a note for writing, one for each entry of `writableParts`,
 * and only for a note laid out as a document whose class has parts.
 */
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { useNoteLayout } from "#data/objects/noteLayouts.ts"
import { translate } from "#model/i18n/translate.ts"
import { hasParts } from "#model/objects/classRegistry.ts"
import { openPartAndEdit } from "#outline/commands/partPanes.ts"
import { partIcons, partLabel } from "#outline/pane/PartLabels.tsx"
import { MenuItem } from "#shared/controls/Menu.tsx"
import type { ShownNote } from "./noteMenuItems.ts"

/**
 * The literal types are kept, so that `part` can index `partIcons` and `shortcut` passes as a
 * shortcut's name.
 */
const writableParts = [
  { part: "agency", shortcut: "pagePart2" },
  { part: "reference", shortcut: "pagePart3" },
] as const

/** A document doesn't show the parts that nobody has begun, so they are begun from here. */
export const WritePartRows = ({ object, pane }: ShownNote) => {
  // The hook stands before the early return, since React needs the same hooks in the same order on
  // every render.
  const layout = useNoteLayout(object.id)
  if (layout !== "document" || !hasParts(object.objectClassId)) return null
  return writableParts.map(({ part, shortcut }) => {
    const Icon = partIcons[part]
    return (
      <MenuItem
        key={part}
        note={shortcutHint(shortcut)}
        onSelect={() => void openPartAndEdit(pane, object.id, part)}
      >
        <Icon aria-hidden />
        {translate("noteLayout.writePart", { part: partLabel(part) })}
      </MenuItem>
    )
  })
}
