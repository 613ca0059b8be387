/** The rows of the search palette: notes, blocks and commands. */

import { Dot } from "lucide-react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import type { RankedObject } from "#model/titles/nameMatching.ts"
import { OfflineUncachedMark } from "#outline/pane/OfflineMarks.tsx"
import { partLabel } from "#outline/state/partDrawers.ts"
import { CommandItem } from "#shared/controls/CommandList.tsx"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { HitText } from "../hits/HitText.tsx"
import type { PaletteHit } from "./blockHits.ts"
import { createdClass, moreClassesId } from "./creationCommands.ts"
import type { PaletteCommand } from "./paletteCommands.ts"

/** The values by which the list tells its rows apart. */
export const itemValues = {
  // The prefix keeps kinds of rows apart. A note and a command that shared the id 7 would still be
  // o:7 and c:7. The dialog computes the chosen row with these same functions, so a row whose
  // value is built in another way could not be matched.
  object: (id: string) => `o:${id}`,
  block: (id: string) => `b:${id}`,
  command: (id: string) => `c:${id}`,
}

interface ItemProps {
  readonly query: string
  readonly onSelect: () => void
}

interface ObjectItemProps extends ItemProps {
  readonly found: RankedObject
}

export const PaletteObjectItem = ({ found, query, onSelect }: ObjectItemProps) => {
  const { id, title, objectClassId } = found.object
  // Falsy when the note was not found by an alias. The hint below then falls back to the label of
  // the class.
  const aliasNote = found.alias && (
    <>
      {translate("formatToolbar.alias")} <HitText text={found.alias} query={query} />
    </>
  )
  // Without a query the row has no hint, and its full title is the tooltip, since the visible one
  // may be truncated. With a query it is the other way round: a hint, and no tooltip.
  return (
    <CommandItem
      value={itemValues.object(id)}
      data-search-object={title}
      title={query ? undefined : title}
      onSelect={onSelect}
      hint={query && (aliasNote || classLabel(objectClassId))}
    >
      <ObjectIcon object={found.object} className={`flex-none ${classIconColor(objectClassId)}`} />
      <span className="min-w-0 truncate">
        <HitText path text={title} query={query} />
      </span>
      <OfflineUncachedMark objectId={id} />
    </CommandItem>
  )
}

interface BlockItemProps extends ItemProps {
  readonly hit: PaletteHit
}

export const PaletteBlockItem = ({ hit, query, onSelect }: BlockItemProps) => {
  // Reads only this one record, so the row follows changes of its own note. If the store doesn't
  // have the note, the row is still drawn and can be chosen, but without the hint that names the
  // note.
  const note = useOutlineStore(state => state.objects.get(hit.objectId))
  return (
    <CommandItem
      value={itemValues.block(hit.blockId)}
      data-search-block=""
      onSelect={onSelect}
      hint={
        note && (
          // On a phone the title is short, so that the text with the query has room.
          <span className="flex max-w-28 items-center gap-1.5 sm:max-w-48">
            <ObjectIcon object={note} />
            <span lang={textLanguageHint(note.title)} className="truncate">
              {note.title}
            </span>
            {hit.part !== "notes" && <span data-search-part="">· {partLabel(hit.part)}</span>}
          </span>
        )
      }
    >
      <Dot aria-hidden className="flex-none" />
      {/* The text before the query may fill a whole line on a phone, above all in Chinese. */}
      <span className="min-w-0 truncate max-sm:line-clamp-2 max-sm:whitespace-normal">
        <HitText text={hit.text} query={query} />
      </span>
    </CommandItem>
  )
}

interface CommandItemProps extends ItemProps {
  readonly command: PaletteCommand
}

export const PaletteCommandItem = ({ command, query, onSelect }: CommandItemProps) => {
  const { id, label, keys, icon: Icon } = command
  // Null for a command that doesn't make a note of a certain class. Such a row shows the command's
  // own icon, while a creating one shows the icon and colour of its class.
  const classId = createdClass(id)
  // The row for more classes names no class itself, so it has to be compared by its id to be
  // marked as a creating row too.
  const isCreation = classId !== null || id === moreClassesId
  return (
    <CommandItem
      value={itemValues.command(id)}
      data-search-create={isCreation ? id : undefined}
      title={query ? undefined : label}
      onSelect={onSelect}
      hint={keys}
    >
      {classId ? (
        <ClassIcon classId={classId} className={classIconColor(classId)} />
      ) : (
        <Icon aria-hidden />
      )}
      <span className="min-w-0 truncate">{label}</span>
    </CommandItem>
  )
}
