import { Ellipsis, Star } from "lucide-react"
import { Fragment } from "react"
import { shortcutHint } from "#core/navigation/shortcutKeys.ts"
import { toggleFavoriteObject } from "#data/objects/favorites.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import {
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { noteMenuGroups, type ShownNote } from "./noteMenuItems.ts"
import { wordCountLabel } from "./wordCount.ts"

const WordCountLabel = ({ object, pane }: ShownNote) => (
  <MenuLabel className="tabular-nums">{wordCountLabel(object.id, pane)}</MenuLabel>
)

const NoteMenu = (note: ShownNote) => (
  <Menu>
    <MenuTrigger asChild>
      <IconButton label={translate("topBar.more")}>
        <Ellipsis aria-hidden />
      </IconButton>
    </MenuTrigger>
    <MenuContent side="top" align="end" className="min-w-48">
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
      <WordCountLabel {...note} />
    </MenuContent>
  </Menu>
)

interface PageActionsProps {
  readonly objectId: string
  readonly pane?: string
}

export const PageActions = ({ objectId, pane = "main" }: PageActionsProps) => {
  const object = useOutlineStore(({ objects }) => objects.get(objectId))
  const isFavorite = useOutlineStore(({ favorites }) => favorites.includes(objectId))
  if (!object || !isLive(object)) return null
  return (
    <>
      <IconButton
        label={translate(isFavorite ? "topBar.removeFromFavorites" : "appSidebar.favorites")}
        keys={shortcutHint("pageStar")}
        pressed={isFavorite}
        onClick={() => void toggleFavoriteObject(objectId).catch(showSaveFailure)}
      >
        <Star aria-hidden className={classNames(isFavorite && "fill-favorite text-favorite")} />
      </IconButton>
      <NoteMenu object={object} pane={pane} />
      <span aria-hidden className="mx-0.5 h-4 w-px bg-border" />
    </>
  )
}
