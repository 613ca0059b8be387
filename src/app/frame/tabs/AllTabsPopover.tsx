/*
 * Shows a button with the number of tabs, which opens a popover with the searchable list of them.
 * The caller owns the open state and the tab actions; this code only closes the popover when a tab
 * is picked.
 */
import { ChevronDown } from "lucide-react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { translate } from "#model/i18n/translate.ts"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import type { MainTabItem } from "./mainTabItems.tsx"

export interface AllTabsProps {
  readonly items: readonly MainTabItem[]
  readonly activeId: string
  readonly activate: (item: MainTabItem) => void
  readonly close: (item: MainTabItem) => void
}

/**
 * The list comes by a dynamic import. A static import of it here would load it together with the
 * button.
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

export const AllTabsPopover = ({ open, setOpen, ...tabs }: AllTabsPopoverProps) => {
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
            // This handler stands after the spread, so it replaces the caller's activate and calls
            // it once the popover is told to close. The caller's close passes through unchanged,
            // so several tabs can be closed in a row.
            setOpen(false)
            tabs.activate(item)
          }}
        />
      </PopoverContent>
    </Popover>
  )
}
