/*
 * Shows the open tabs as a command list that is narrowed while the user types. The text lives in
 * the list itself, which filters the items and keeps their order; the command list's own filtering
 * is switched off. Picking a row or pressing its cross only calls the caller's functions, so the
 * caller decides what happens to the tabs and to whatever surrounds the list.
 */
import { X } from "lucide-react"
import { useState } from "react"
import { textFinder } from "#model/find/searchTerms.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  CommandEmpty,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import type { MainTabItem } from "./mainTabItems.tsx"
import { PinMark } from "./TabDragLayer.tsx"

export interface AllTabsProps {
  readonly items: readonly MainTabItem[]
  readonly activeId: string
  readonly activate: (item: MainTabItem) => void
  readonly close: (item: MainTabItem) => void
}

/**
 * Both titles are searched as one text. The line break keeps the end of the first from running
 * into the start of the second.
 */
const matches = ({ title, fullTitle }: MainTabItem, filter: string): boolean =>
  textFinder(filter)(`${title}\n${fullTitle}`)

/**
 * Lies beside the option in the row, not inside it, so that a press on it does not also select the
 * option and activate the tab. Pinned tabs get no such button; they show the pin mark instead and
 * need no room at the end.
 */
const CloseButton = ({ title, close }: { readonly title: string; readonly close: () => void }) => {
  const label = translate("workspaceTabs.closeValue", { value: title })
  return (
    // Hidden from screen readers, since a list may only contain its options.
    <button
      type="button"
      tabIndex={-1}
      aria-hidden
      aria-label={label}
      title={label}
      onClick={close}
      className="absolute inset-y-0 end-1.5 my-auto grid size-6 place-items-center rounded-sm text-muted-foreground opacity-0 group-hover/row:opacity-100 group-has-data-[selected=true]/row:opacity-100 hover:bg-foreground/9 hover:text-foreground touch:size-9 touch:opacity-100"
    >
      <X aria-hidden className="size-3.5" />
    </button>
  )
}

/** A searchable list of all tabs. */
export const AllTabsList = ({ items, activeId, activate, close }: AllTabsProps) => {
  // An empty text is the start, and the typed one is lost when the list is unmounted.
  const [filter, setFilter] = useState("")
  return (
    <CommandList label={translate("workspaceTabs.searchTabs")} shouldFilter={false}>
      <CommandInput
        autoFocus
        data-keeps-focus=""
        value={filter}
        onValueChange={setFilter}
        placeholder={translate("workspaceTabs.searchTabs")}
      />
      <CommandResults className="max-h-[min(360px,50vh)]">
        <CommandEmpty>{translate("workspaceTabs.noMatchingTabs")}</CommandEmpty>
        {items
          .filter(item => matches(item, filter))
          .map(item => (
            <div key={item.tab.id} role="presentation" className="group/row relative">
              <CommandItem
                value={item.tab.id}
                title={item.fullTitle === item.title ? undefined : item.fullTitle}
                onSelect={() => activate(item)}
                hint={item.tab.pinned ? <PinMark /> : undefined}
                className={item.tab.pinned ? "" : "pe-9"}
              >
                {item.icon}
                <span
                  className={classNames("truncate", item.tab.id === activeId && "font-semibold")}
                >
                  {item.title}
                </span>
              </CommandItem>
              {!item.tab.pinned && <CloseButton title={item.title} close={() => close(item)} />}
            </div>
          ))}
      </CommandResults>
    </CommandList>
  )
}
