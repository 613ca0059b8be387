/*
 * Draws the tools of one note: the star for favorites, the menu of further actions and a divider
 * after them. The caller passes only an id; the record and the favorite state are read from the
 * outline store, so the tools follow changes to either.
 */
import { Ellipsis, Star } from "lucide-react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { toggleFavoriteObject } from "#data/objects/favorites.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuTrigger } from "#shared/controls/Menu.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import type { ShownNote } from "./NoteMenuList.tsx"

/**
 * Only the type ShownNote is imported statically from that module. Types vanish when compiled, so
 * the menu's code can still load separately.
 */
const NoteMenuList = lazyComponentKeepLoaded(
  async () => (await import("./NoteMenuList.tsx")).NoteMenuList,
)

const NoteMenu = (note: ShownNote) => (
  <Menu>
    <MenuTrigger asChild>
      <IconButton label={translate("topBar.more")}>
        <Ellipsis aria-hidden />
      </IconButton>
    </MenuTrigger>
    <MenuContent side="top" align="end" className="min-w-48">
      <NoteMenuList {...note} />
    </MenuContent>
  </Menu>
)

interface PageActionsProps {
  readonly objectId: string
  readonly pane?: string
}

/**
 * The pane is handed on to the menu, whose commands treat "main" as the main side and any other
 * value as the panel.
 */
export const PageActions = ({ objectId, pane = "main" }: PageActionsProps) => {
  const object = useOutlineStore(({ objects }) => objects.get(objectId))
  const isFavorite = useOutlineStore(({ favorites }) => favorites.includes(objectId))
  // Has to come after both hooks, since React needs the same hooks in each render. A note that is
  // missing or no longer live gets no tools.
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
