/*
 * Lists the favorite notes in the sidebar and lets the user drag them into another order. A drop
 * computes the new order from the store and hands it on to be saved, and a failed save is reported
 * to the user.
 */
import { useLocationPath } from "#core/navigation/routes/router.ts"
import { objectIdOfPath } from "#core/navigation/routes/routes.ts"
import { reorderFavorites } from "#data/objects/favorites.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { useDragReorder } from "#shared/controls/useDragReorder.ts"
import { reorderIds } from "#shared/lib/reorderIds.ts"
import { SidebarObjectItem } from "./SidebarObjectItem.tsx"
import { SidebarSection } from "./SidebarSection.tsx"

/**
 * Reads the favorites at the time of the drop, not those of the last render. Getting the same
 * array back means that nothing moved, so nothing is saved.
 */
const move = (draggedId: string, targetId: string, after: boolean): void => {
  const { favorites } = outlineStore.getState()
  const next = reorderIds(favorites, id => id, draggedId, targetId, after)
  if (next !== favorites) reorderFavorites(next).catch(showSaveFailure)
}

export const FavoritesSection = () => {
  const favorites = useOutlineStore(state => state.favorites)
  const shownId = objectIdOfPath(useLocationPath())
  const { list, marker, start } = useDragReorder<HTMLDivElement>(move)
  // This must stay below the hooks, since React needs the same hooks in every render.
  if (!favorites.length) return null
  return (
    <SidebarSection id="favorites" label={translate("appSidebar.favorites")}>
      <div ref={list} className="flex flex-col gap-px">
        {favorites.map(id => (
          <SidebarObjectItem
            key={id}
            objectId={id}
            active={id === shownId}
            onGrab={event => start(event, id)}
            marker={marker?.id === id ? (marker.after ? "after" : "before") : null}
          />
        ))}
      </div>
    </SidebarSection>
  )
}
