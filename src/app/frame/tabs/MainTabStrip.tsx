/*
 * Draws the strip of main tabs and, when there are many, a button that opens a searchable list of
 * them. The tabs come from mainTabsStore and are turned into items with title and icon, which the
 * strip and the list share. Both also go through the same activate function, so a tab behaves
 * alike wherever it is picked. Changes go back to the store, which renders the strip again.
 */
import { ChevronDown } from "lucide-react"
import { useState } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { requestMainVisit } from "#core/navigation/notes/recentVisits.ts"
import { getRouter, navigateToHref } from "#core/navigation/routes/router.ts"
import { closeMainTab, mainTabsStore, togglePinMainTab } from "#core/navigation/tabs/mainTabs.ts"
import { panelAllowed } from "#core/navigation/tabs/panel.ts"
import { moveMainTabToPanel } from "#core/navigation/tabs/tabMoves.ts"
import { useStoredClasses } from "#data/objects/definitionStores.ts"
import { isAfterCommand } from "#editor/nextWord/nextWord.ts"
import { translate } from "#model/i18n/translate.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { openToday } from "#objects/page/pageCaret.ts"
import { MenuItem, MenuSeparator } from "#shared/controls/Menu.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import type { AllTabsProps } from "./AllTabsList.tsx"
import { type MainTabItem, mainTabItem } from "./mainTabItems.tsx"
import { TabStrip } from "./TabStrip.tsx"
import { WorkspaceTab } from "./WorkspaceTab.tsx"

/**
 * Only the type of the list's props is imported statically; the component itself is loaded by the
 * dynamic import.
 */
const AllTabsList = lazyComponentKeepLoaded(
  async () => (await import("./AllTabsList.tsx")).AllTabsList,
  null,
  { typed: true },
)

interface AllTabsPopoverProps extends AllTabsProps {
  readonly open: boolean
  readonly setOpen: (open: boolean) => void
}

const AllTabsPopover = ({ open, setOpen, ...tabs }: AllTabsPopoverProps) => {
  const count = tabs.items.length
  const label = translate("workspaceTabs.allTabsLabel", { count })
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        aria-label={label}
        className="flex h-7.5 flex-none items-center gap-1 rounded-md px-2 text-xs text-muted-foreground tabular-nums transition-colors hover:bg-accent hover:text-accent-foreground aria-expanded:bg-accent aria-expanded:text-accent-foreground touch:h-11"
      >
        {translate("workspaceTabs.allTabs", { count })}
        <ChevronDown aria-hidden className="size-3.5" />
      </PopoverTrigger>
      <PopoverContent label={label} align="end" className="w-72 overflow-hidden p-0!">
        <AllTabsList
          {...tabs}
          activate={item => {
            // Closes the popover before the tab is activated. Closing a tab from the list leaves
            // the popover open.
            setOpen(false)
            tabs.activate(item)
          }}
        />
      </PopoverContent>
    </Popover>
  )
}

/** With this many tabs there is a button for a list of them. */
const manyTabs = 5

/**
 * Picks one of three ways: a visit to the note already shown, today's page for the journal, or
 * plain navigation to the tab's address.
 */
const activate = ({ tab }: MainTabItem): void => {
  const { pathname, query } = getRouter().state.location
  // Opening the address again would scroll to the block of the link once more.
  if (pathname + query === tab.href) {
    // Tabs without an object have nothing to visit, so picking them again does nothing.
    if (tab.objectId) requestMainVisit(tab.objectId)
    return
  }
  // The store names the new tab before the address changes, so whatever reacts to the address
  // already finds the right tab active.
  mainTabsStore.setState({ active: tab.id })
  // The journal tab leads to today's page, unless isAfterCommand answers true; then it opens its
  // address like other tabs.
  if (tab.href === "/journal" && !isAfterCommand()) openToday()
  else navigateToHref(tab.href)
}

/**
 * A pinned tab is drawn compact. The menu offers a move to the panel only for a tab that has an
 * object, and only while the panel is allowed.
 */
const MainTab = ({ item, active }: { readonly item: MainTabItem; readonly active: boolean }) => {
  const { tab, title, description, icon } = item
  return (
    <WorkspaceTab
      id={tab.id}
      side="main"
      title={title}
      description={description}
      icon={icon}
      compact={tab.pinned}
      active={active}
      pinned={tab.pinned}
      objectId={tab.objectId}
      activate={() => activate(item)}
      togglePin={() => togglePinMainTab(tab.id)}
      close={() => void closeMainTab(tab.id)}
      menuItems={
        tab.objectId &&
        panelAllowed() && (
          <>
            <MenuItem onSelect={() => void moveMainTabToPanel(tab.id)}>
              {translate("workspaceTabs.moveToPanel")}
            </MenuItem>
            <MenuSeparator />
          </>
        )
      }
    >
      {tab.href === "/health-check" && icon}
    </WorkspaceTab>
  )
}

export const MainTabStrip = () => {
  const { tabs, active } = useStateStore(mainTabsStore, state => state)
  const objects = useOutlineStore(state => state.objects)
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  // The tabs show names and icons of classes, which the user can change.
  useStoredClasses()
  // Also keeps the button mounted while the list is open. With five tabs, closing one from the
  // list leaves four, which is below the limit; without this the popover would vanish under the
  // user's pointer.
  const [isListOpen, setListOpen] = useState(false)
  // Built once per render from the tabs and the objects, so the strip and the list show the same
  // titles.
  const items = tabs.map(tab => mainTabItem(tab, objects, isLoading))
  return (
    <>
      <TabStrip side="main" label={translate("workspaceTabs.mainTabs")}>
        {items.map(item => (
          <MainTab key={item.tab.id} item={item} active={item.tab.id === active} />
        ))}
      </TabStrip>
      {(tabs.length >= manyTabs || isListOpen) && (
        <AllTabsPopover
          items={items}
          activeId={active}
          activate={activate}
          close={({ tab }) => void closeMainTab(tab.id)}
          open={isListOpen}
          setOpen={setListOpen}
        />
      )}
    </>
  )
}
