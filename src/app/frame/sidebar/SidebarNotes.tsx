/*
 * Draws two sidebar lists of notes: the favourites, which can be dragged into another order, and
 * the recent notes, which can be ranked in three ways. Both turn ids into rows with one component,
 * which looks the object up itself and draws nothing if it is gone. A drop goes from the drag hook
 * to `move`, which works out the new order and saves it. Recent ids are computed from visits,
 * objects and redirects, then pass through a hook that holds their order still while the user is
 * at the list.
 */
import { ChevronDown } from "lucide-react"
import { type FocusEvent, type MouseEvent, type PointerEvent, useMemo, useState } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import {
  clearRecentVisits,
  type RecentMode,
  recentIds,
  recentVisitsStore,
  setRecentMode,
} from "#core/navigation/notes/recentVisits.ts"
import { useLocationPath } from "#core/navigation/routes/router.ts"
import { objectIdOfPath } from "#core/navigation/routes/routes.ts"
import { moveFavorite } from "#data/objects/favorites.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { shortTitle } from "#model/titles/shortTitle.ts"
import {
  Menu,
  MenuContent,
  MenuItem,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { useDragReorder } from "#shared/controls/useDragReorder.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { isDragClick } from "#shared/lib/pointerDrag.ts"
import { reorderIds } from "#shared/lib/reorderIds.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { SidebarSection, sidebarRowClass } from "./SidebarSection.tsx"
import { closeSidebarSheet } from "./sidebarState.ts"

interface SidebarObjectItemProps {
  readonly objectId: string
  readonly active: boolean
  /**
   * If given, the row can be dragged: it gets this press handler and a `data-drag-id`, and the
   * browser's own dragging of links is turned off so that it doesn't interfere.
   */
  readonly onGrab?: (press: PointerEvent) => void
  /** On which side of this row a dragged one would land. */
  readonly marker?: "before" | "after" | null
}

const SidebarObjectItem = ({ objectId, active, onGrab, marker }: SidebarObjectItemProps) => {
  const object = useOutlineStore(({ objects }) => objects.get(objectId))
  // `shortTitle` is given the whole map of objects, so the text is worked out inside the selector.
  // It can then follow a change elsewhere in the store even if this object stays the same.
  const shown = useOutlineStore(
    ({ objects }) => object && shortTitle(objects, object.title, isTag(object)),
  )
  // Has to stay below both hooks, since React needs the same hook calls on every render. The list
  // may still hold an id whose object is missing or no longer live.
  if (!object || !isLive(object)) return null
  const open = (event: MouseEvent) => {
    // Letting go after a drag also produces a click on the link. Cancelling it keeps the drag from
    // opening the note, and the sheet stays open too.
    if (isDragClick(event)) event.preventDefault()
    else closeSidebarSheet()
  }
  return (
    <ObjectLink
      objectId={objectId}
      title={object.title}
      aria-current={active ? "page" : undefined}
      data-drag-id={onGrab && objectId}
      draggable={onGrab ? false : undefined}
      onPointerDown={onGrab}
      onClick={open}
      className={sidebarRowClass}
    >
      <ObjectIcon object={object} className={classIconColor(object.objectClassId)} />
      <span lang={textLanguageHint(object.title)} className="truncate">
        {shown}
      </span>
      {marker && (
        <span
          className={classNames(
            "absolute inset-x-2 h-0.5 rounded-full bg-indicator",
            marker === "before" ? "-top-px" : "-bottom-px",
          )}
        />
      )}
    </ObjectLink>
  )
}

/**
 * Called by the drag hook with the dragged row, the row it was dropped at and the side of that
 * row.
 */
const move = (draggedId: string, targetId: string, after: boolean): void => {
  // Read from the store at the time of the drop rather than taken from a render, so the new order
  // starts from the present favourites.
  const { favorites } = outlineStore.getState()
  const next = reorderIds(favorites, id => id, draggedId, targetId, after)
  // Getting the same array back counts as no change, and nothing is saved. A failed save is
  // reported to the user here, since nobody waits for the promise.
  if (next !== favorites) moveFavorite(draggedId, next).catch(showSaveFailure)
}

export const FavoritesSection = () => {
  const favorites = useOutlineStore(state => state.favorites)
  const shownId = objectIdOfPath(useLocationPath())
  // `marker` names one row and a side of it. The rows below compare their id with it, so at most
  // that row draws the line.
  const { list, marker, start } = useDragReorder<HTMLDivElement>(move)
  // Without favourites the heading disappears as well, not just the rows.
  if (!favorites.length) return null
  return (
    <SidebarSection id="favorites" label={translate("appSidebar.favorites")}>
      <div ref={list} className="flex flex-col">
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

/**
 * `relatedTarget` is the element that gets the focus next. It is null if there is none, for
 * example when the window loses focus, and `contains(null)` is false, so that counts as outside
 * too.
 */
const goesOutside = ({ currentTarget, relatedTarget }: FocusEvent): boolean =>
  !currentTarget.contains(relatedTarget)

/**
 * Keeps the order of a list while the pointer or focus is in it, so that a press never hits another
 * row than intended. The returned handlers belong on an element around the rows.
 */
const useSteadyOrder = (ids: readonly string[]) => {
  const [isPointedAt, setPointedAt] = useState(false)
  const [hasFocus, setFocus] = useState(false)
  // The order last taken over while nobody was at the list. It falls behind `ids` as long as the
  // list is held.
  const [order, setOrder] = useState(ids)
  const isHeld = isPointedAt || hasFocus
  // Setting state during rendering makes React render again at once, before anything is painted.
  // It settles because `order` then equals `ids`, but only if the caller passes the same array
  // until the content changes. A new array on every render would loop forever.
  if (!isHeld && order !== ids) setOrder(ids)
  // While held, ids that vanished are dropped and new ones wait. If `order` is a, b, c and `ids`
  // becomes c, a, d, the list shows a, c. After release it shows c, a, d.
  const present = new Set(ids)
  return {
    ids: isHeld ? order.filter(id => present.has(id)) : ids,
    handlers: {
      onPointerEnter: () => setPointedAt(true),
      onPointerLeave: () => setPointedAt(false),
      onFocus: () => setFocus(true),
      // React's blur bubbles, so this also runs when the focus moves from one row to the next.
      // Only leaving the whole element ends the hold.
      onBlur: (event: FocusEvent) => goesOutside(event) && setFocus(false),
    },
  }
}

/**
 * Both the number of rows at first and the step by which "more" adds to it.
 */
const pageSize = 6

/** How many more notes are kept than shown, since others may move to the front meanwhile. */
const spare = 50

/**
 * The `Record` type demands an entry for every mode. The order of the entries is also their order
 * in the menu; `label` is used there and `brief` on the closed button.
 */
const modes: Readonly<Record<RecentMode, { readonly label: MessageKey; brief: MessageKey }>> = {
  viewed: { label: "recent.viewed", brief: "recent.viewedShort" },
  modified: { label: "appSidebar.recentlyUpdated", brief: "recent.modifiedShort" },
  combined: { label: "recent.combined", brief: "recent.combinedShort" },
}

const moreClass =
  "flex h-7 items-center rounded-md px-2 text-xs text-muted-foreground transition-colors hover:text-sidebar-foreground touch:h-11"

export const RecentSection = () => {
  const { visits, mode } = useStateStore(recentVisitsStore, state => state)
  const objects = useOutlineStore(state => state.objects)
  const redirects = useOutlineStore(state => state.redirects)
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  const shownId = objectIdOfPath(useLocationPath())
  // With 14 ids the list shows 6, then 12, then all 14 at a size of 18. "More" goes away once the
  // size covers the ids, and "less" returns to 6 in one step.
  const [size, setSize] = useState(pageSize)
  // The first page asks for 6 + 50 = 56 ids. The memo also keeps the array identical between
  // renders, which `useSteadyOrder` relies on.
  const latest = useMemo(
    () => recentIds(mode, visits, objects, redirects, size + spare),
    [mode, visits, objects, redirects, size],
  )
  // Called before the early return below, so that the hooks run in the same order whether or not
  // the notes are loading.
  const { ids, handlers } = useSteadyOrder(latest)
  // Waits for the favourites above, which would push it down.
  if (isLoading) return null
  const chooser = (
    <Menu>
      <MenuTrigger
        aria-label={labelled(translate("recent.mode"), translate(modes[mode].brief))}
        className="inline-flex h-6 flex-none items-center gap-1 rounded-sm px-2 text-xs text-muted-foreground transition-colors hover:text-sidebar-foreground aria-expanded:text-sidebar-foreground touch:h-11"
      >
        {translate(modes[mode].brief)}
        <ChevronDown aria-hidden className="size-3" />
      </MenuTrigger>
      <MenuContent align="end">
        <MenuRadioGroup
          value={mode}
          onValueChange={next => {
            // The menu hands back a plain string. The cast holds because the values of the items
            // are the keys of `modes`.
            setRecentMode(next as RecentMode)
            // Another mode gives another list, so it starts again at the first page.
            setSize(pageSize)
          }}
        >
          {Object.entries(modes).map(([name, { label }]) => (
            <MenuRadioItem key={name} value={name}>
              {translate(label)}
            </MenuRadioItem>
          ))}
        </MenuRadioGroup>
        <MenuSeparator />
        <MenuItem disabled={!visits.length} onSelect={clearRecentVisits}>
          {translate("recent.clear")}
        </MenuItem>
      </MenuContent>
    </Menu>
  )
  return (
    <SidebarSection id="recent" label={translate("recent.title")} action={chooser}>
      <div {...handlers} className="flex flex-col">
        {ids.slice(0, size).map(id => (
          <SidebarObjectItem key={id} objectId={id} active={id === shownId} />
        ))}
      </div>
      {!ids.length && (
        <p className="px-2 py-1 text-xs text-muted-foreground">
          {translate(mode === "viewed" ? "recent.empty" : "recent.emptyModified")}
        </p>
      )}
      <div className="flex">
        {ids.length > size && (
          <button type="button" className={moreClass} onClick={() => setSize(size + pageSize)}>
            {translate("recent.more")}
          </button>
        )}
        {size > pageSize && ids.length > pageSize && (
          <button type="button" className={moreClass} onClick={() => setSize(pageSize)}>
            {translate("recent.less")}
          </button>
        )}
      </div>
    </SidebarSection>
  )
}
