import { Fragment } from "react"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { translate } from "#model/i18n/translate.ts"
import { NoteLayoutMenu } from "#objects/page/NoteLayoutMenu.tsx"
import { MenuItem, MenuLabel, MenuSeparator } from "#shared/controls/Menu.tsx"
import { noteMenuGroups, type ShownNote } from "./noteMenuItems.ts"
import { wordCountLabel } from "./wordCount.ts"

const WordCountLabel = ({ object, pane }: ShownNote) => (
  <MenuLabel className="tabular-nums">{wordCountLabel(object.id, pane)}</MenuLabel>
)

export const NoteMenuList = (note: ShownNote) => (
  <>
    {noteMenuGroups
      .map(group => group.filter(({ isOffered }) => !isOffered || isOffered(note)))
      .filter(group => group.length > 0)
      .map(group => (
        <Fragment key={group[0]!.label}>
          {group.map(({ label, icon: Icon, shortcut, destructive = false, run }) => (
            <MenuItem
              key={label}
              destructive={destructive}
              note={shortcut && shortcutHint(shortcut)}
              onSelect={() => void run(note)}
            >
              <Icon aria-hidden />
              {translate(label)}
            </MenuItem>
          ))}
          <MenuSeparator />
        </Fragment>
      ))}
    <NoteLayoutMenu object={note.object} />
    <MenuSeparator />
    <WordCountLabel {...note} />
  </>
)
