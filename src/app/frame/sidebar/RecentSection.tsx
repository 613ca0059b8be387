/*
 * Shows a list of recent notes in the sidebar, by visits, by changes or by both, as the user
 * chooses in a menu. The mode and the visits come from a shared store, while the number of rows
 * shown is local to the section. The newest ids are computed first and then pass through a hook
 * that steadies their order, and only the first of them are drawn.
 */
import { useMemo, useState } from "react"
import {
  clearRecentVisits,
  type RecentMode,
  recentIds,
  recentVisitsStore,
  setRecentMode,
} from "#core/navigation/notes/recentVisits.ts"
import { useLocationPath } from "#core/navigation/routes/router.ts"
import { objectIdOfPath } from "#core/navigation/routes/routes.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import {
  Menu,
  MenuContent,
  MenuItem,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { SidebarObjectItem } from "./SidebarObjectItem.tsx"
import { SidebarSection } from "./SidebarSection.tsx"
import { useSteadyOrder } from "./useSteadyOrder.ts"

/**
 * The rows at the start, and how many each press of the button for more adds.
 */
const pageSize = 6

/** While the list keeps its order, others may have come before those that it shows. */
const spare = 50

/**
 * The menu shows the full label, the button that opens it the brief one. The order here is also
 * the order in the menu.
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
  // Until the notes are loaded an empty list proves nothing, so the text for an empty list waits.
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  const shownId = objectIdOfPath(useLocationPath())
  const [size, setSize] = useState(pageSize)
  // Asks for more ids than are shown: 6 + 50 = 56 at first, and 62 after one press for more. The
  // memo spares the work when only the shown page changes.
  const latest = useMemo(
    () => recentIds(mode, visits, objects, redirects, size + spare),
    [mode, visits, objects, redirects, size],
  )
  // The handlers go on the element around the rows, so the hook learns of events there. Everything
  // below uses its ids, not the latest ones.
  const { ids, handlers } = useSteadyOrder(latest)
  const chooser = (
    <Menu>
      <MenuTrigger
        aria-label={`${translate("recent.mode")}: ${translate(modes[mode].brief)}`}
        className="h-6.5 flex-none rounded-sm px-2 text-xs text-muted-foreground transition-colors after:content-['_▾'] hover:text-sidebar-foreground aria-expanded:text-sidebar-foreground touch:h-11"
      >
        {translate(modes[mode].brief)}
      </MenuTrigger>
      <MenuContent align="end">
        <MenuRadioGroup
          value={mode}
          onValueChange={next => {
            // The menu passes a plain string. The cast holds because the items are made from the
            // keys of the modes.
            setRecentMode(next as RecentMode)
            // Another mode is another list, so it starts again at its first page.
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
  // With 20 ids the list grows from 6 to 12, 18 and 24 rows. At 24 the button for more is gone,
  // and the one for less goes straight back to 6.
  return (
    <SidebarSection id="recent" label={translate("recent.title")} action={chooser}>
      <div {...handlers} className="flex flex-col gap-px">
        {ids.slice(0, size).map(id => (
          <SidebarObjectItem key={id} objectId={id} active={id === shownId} />
        ))}
      </div>
      {!ids.length && !isLoading && (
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
