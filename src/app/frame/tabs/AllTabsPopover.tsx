import { ChevronDown, X } from "lucide-react"
import { useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import {
  CommandEmpty,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import type { MainTabItem } from "./mainTabItems.tsx"
import { PinMark } from "./TabFaces.tsx"

interface AllTabsPopoverProps {
  readonly items: readonly MainTabItem[]
  readonly activeId: string
  readonly activate: (item: MainTabItem) => void
  readonly close: (item: MainTabItem) => void
  readonly open: boolean
  readonly setOpen: (open: boolean) => void
}

const matches = ({ title, fullTitle }: MainTabItem, filter: string): boolean => {
  const wanted = filter.trim().toLocaleLowerCase()
  return [title, fullTitle].some(text => text.toLocaleLowerCase().includes(wanted))
}

export const AllTabsPopover = (props: AllTabsPopoverProps) => {
  const { items, activeId, activate, close, open, setOpen } = props
  const [filter, setFilter] = useState("")
  const toggle = (next: boolean) => {
    setOpen(next)
    if (!next) setFilter("")
  }
  const count = items.length
  const found = items.filter(item => matches(item, filter))
  return (
    <Popover open={open} onOpenChange={toggle}>
      <PopoverTrigger
        aria-label={translate("workspaceTabs.allTabsLabel", { count })}
        className="flex h-7.5 flex-none items-center gap-1 rounded-md px-2 text-xs text-muted-foreground tabular-nums transition-colors hover:bg-accent hover:text-accent-foreground aria-expanded:bg-accent aria-expanded:text-accent-foreground touch:h-11"
      >
        {translate("workspaceTabs.allTabs", { count })}
        <ChevronDown aria-hidden className="size-3.5" />
      </PopoverTrigger>
      <PopoverContent
        label={translate("workspaceTabs.allTabsLabel", { count })}
        align="end"
        className="w-72 overflow-hidden p-0!"
      >
        <CommandList label={translate("workspaceTabs.searchTabs")} shouldFilter={false}>
          <CommandInput
            value={filter}
            onValueChange={setFilter}
            placeholder={translate("workspaceTabs.searchTabs")}
          />
          <CommandResults className="max-h-[min(360px,50vh)]">
            <CommandEmpty>{translate("workspaceTabs.noMatchingTabs")}</CommandEmpty>
            {found.map(item => {
              const { tab, title, fullTitle, icon } = item
              const label = translate("workspaceTabs.closeValue", { value: title })
              return (
                <div key={tab.id} role="presentation" className="group/row relative">
                  <CommandItem
                    value={tab.id}
                    title={fullTitle === title ? undefined : fullTitle}
                    onSelect={() => {
                      toggle(false)
                      activate(item)
                    }}
                    className="pe-9"
                  >
                    {icon}
                    <span
                      className={classNames("truncate", tab.id === activeId && "font-semibold")}
                    >
                      {title}
                    </span>
                  </CommandItem>
                  {tab.pinned ? (
                    <span className="pointer-events-none absolute inset-y-0 end-3 grid place-items-center">
                      <PinMark />
                    </span>
                  ) : (
                    // Not a member of the list, which holds nothing but its options.
                    <button
                      type="button"
                      tabIndex={-1}
                      aria-hidden
                      aria-label={label}
                      title={label}
                      onClick={() => close(item)}
                      className="absolute inset-y-0 end-1.5 my-auto grid size-6 place-items-center rounded-sm text-muted-foreground opacity-0 group-hover/row:opacity-100 group-has-data-[selected=true]/row:opacity-100 hover:bg-foreground/9 hover:text-foreground touch:size-9 touch:opacity-100"
                    >
                      <X aria-hidden className="size-3.5" />
                    </button>
                  )}
                </div>
              )
            })}
          </CommandResults>
        </CommandList>
      </PopoverContent>
    </Popover>
  )
}
