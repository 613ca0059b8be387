/*
 * Draws the row that starts a new note or opens the search, as wide buttons or as bare icons
 * depending on `iconOnly`. The new-note button is the trigger of a popover whose open state lives
 * in a store, so it can also be opened from elsewhere. From the form inside, the user can switch
 * to adding a task instead. That request waits in a ref until the popover closes, except on
 * touch-only devices, where it is carried out at once.
 */
import { Plus, Search } from "lucide-react"
import { useEffect, useRef } from "react"
import { openSearchDialog } from "#collections/search/searchDialogStore.ts"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { hostNewNote, newNotePopoverState, setNewNoteOpen } from "#objects/newNote/newNoteState.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { KeyCap } from "#shared/controls/KeyHints.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { openQuickAdd } from "#tasks/quickAdd/quickAddStore.ts"
import { NewNoteForm } from "../frameParts.tsx"
import { SidebarHint } from "./SidebarSection.tsx"
import { closeSidebarSheet } from "./sidebarState.ts"

const buttonClass =
  "flex h-8 min-w-0 items-center gap-2 rounded-md bg-background px-2.5 text-foreground shadow-raised transition-colors hover:bg-accent aria-expanded:bg-accent touch:h-11"

const iconOnlyClass = "w-8 justify-center px-0 touch:w-11"

const NewNoteButton = ({ iconOnly }: { readonly iconOnly: boolean }) => {
  const isOpen = useStateStore(newNotePopoverState, ({ open }) => open)
  // The empty list makes this run once per mount. If `hostNewNote` returns a function, React calls
  // it at unmount.
  useEffect(hostNewNote, [])
  // Remembers that the user asked for a task until the popover closes. A ref is enough, because
  // nothing drawn depends on it.
  const asksForTask = useRef(false)
  const label = translate("appSidebar.newNote")
  const keys = shortcutHint("pageNew")
  const trigger = (
    <PopoverTrigger
      aria-label={iconOnly ? label : undefined}
      className={classNames(buttonClass, iconOnly ? iconOnlyClass : "flex-1 font-medium")}
    >
      <Plus aria-hidden />
      {!iconOnly && (
        <>
          <span className="truncate">{label}</span>
          {keys && (
            <span aria-hidden className="ms-auto">
              <KeyCap className="text-muted-foreground">{keys}</KeyCap>
            </span>
          )}
        </>
      )}
    </PopoverTrigger>
  )
  return (
    <Popover open={isOpen} onOpenChange={setNewNoteOpen}>
      <SidebarHint label={iconOnly && label} keys={keys}>
        {trigger}
      </SidebarHint>
      <PopoverContent
        label={label}
        side={iconOnly ? "right" : "bottom"}
        className="w-80"
        onCloseAutoFocus={() => {
          // Quick add opens as part of the popover's closing, so the two don't compete for the
          // focus.
          if (asksForTask.current) openQuickAdd()
          // The component stays mounted after the popover closes. Without this reset, the next
          // ordinary close would open quick add again.
          asksForTask.current = false
        }}
      >
        <NewNoteForm
          onLeave={closeSidebarSheet}
          openQuickAdd={() => {
            // A phone only shows its keyboard when the field appears during the press.
            if (hasCoarsePointerOnly()) return openQuickAdd()
            // Only sets the flag. The opening itself follows in `onCloseAutoFocus`.
            asksForTask.current = true
          }}
        />
      </PopoverContent>
    </Popover>
  )
}

/** The two buttons for a new note or task and for the search. */
export const SidebarNewNoteRow = ({ iconOnly }: { readonly iconOnly: boolean }) => {
  const key = shortcutHint("search")
  return (
    <div className={classNames("flex gap-1.5", iconOnly ? "flex-col items-center" : "px-0.5")}>
      <NewNoteButton iconOnly={iconOnly} />
      <HintTooltip
        label={translate("appSidebar.search")}
        keys={key}
        side={iconOnly ? "right" : "bottom"}
      >
        <button
          type="button"
          aria-label={
            key ? translate("appSidebar.searchK", { key }) : translate("appSidebar.search")
          }
          className={classNames(buttonClass, iconOnlyClass)}
          onClick={() => {
            // The sheet lies over the page on phones, so it is put away before the search appears.
            closeSidebarSheet()
            openSearchDialog()
          }}
        >
          <Search aria-hidden />
        </button>
      </HintTooltip>
    </div>
  )
}
