/*
 * Shows its children in a panel from the left, whose open state lives in `sidebarSheetStore`, so
 * that rows and menus elsewhere in the sidebar can close it without being passed a callback.
 */
import type { ReactNode } from "react"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Dialog } from "#shared/controls/Dialog.tsx"
import { SheetContent } from "#shared/controls/Sheet.tsx"
import { sidebarSheetStore } from "./sidebarState.ts"

/** On phones the sidebar slides in over the page. */
export const SidebarSheet = ({ children }: { readonly children: ReactNode }) => {
  const isOpen = useStateStore(sidebarSheetStore, ({ open }) => open)
  // Closing from within the dialog is written back to the same store, which keeps both in step.
  return (
    <Dialog open={isOpen} onOpenChange={open => sidebarSheetStore.setState({ open })}>
      <SheetContent side="left" label={translate("appSidebar.sidebar")}>
        {children}
      </SheetContent>
    </Dialog>
  )
}
