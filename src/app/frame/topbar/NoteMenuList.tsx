import { Fragment } from "react"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { translate } from "#model/i18n/translate.ts"
import { NoteLayoutMenu } from "#objects/page/NoteLayoutMenu.tsx"
import { MenuItem, MenuLabel, MenuSeparator } from "#shared/controls/Menu.tsx"
import { type NoteMenuItem, noteMenuGroups, type ShownNote } from "./noteMenuItems.ts"
import { WritePartRows } from "./WritePartRows.tsx"
import { wordCountLabel } from "./wordCount.ts"

const WordCountLabel = ({ object, pane }: ShownNote) => (
  <MenuLabel className="tabular-nums">{wordCountLabel(object.id, pane)}</MenuLabel>
)

interface NoteMenuRowProps {
  readonly item: NoteMenuItem
  readonly note: ShownNote
}

const NoteMenuRow = ({ item, note }: NoteMenuRowProps) => {
  const { label, icon: Icon, shortcut, destructive = false, hindrance, Mark, run } = item
  const reason = hindrance?.(note)
  return (
    <MenuItem
      destructive={destructive}
      disabled={Boolean(reason)}
      note={reason ? translate(reason) : shortcut && shortcutHint(shortcut)}
      onSelect={() => void run(note)}
    >
      <Icon aria-hidden />
      {translate(label)}
      {Mark && <Mark objectId={note.object.id} />}
    </MenuItem>
  )
}

export const NoteMenuList = (note: ShownNote) => (
  <>
    {noteMenuGroups.map((group, index) => (
      <Fragment key={index}>
        {group.map(item =>
          item ? (
            (item.isOffered?.(note) ?? true) && (
              <NoteMenuRow key={item.label} item={item} note={note} />
            )
          ) : (
            <Fragment key="layout">
              <NoteLayoutMenu object={note.object} />
              <WritePartRows {...note} />
            </Fragment>
          ),
        )}
        <MenuSeparator />
      </Fragment>
    ))}
    <WordCountLabel {...note} />
  </>
)
