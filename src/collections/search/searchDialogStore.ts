import { focusedSide, setFocusedSide } from "#core/navigation/tabs/focusSide.ts"
import { createStateStore } from "#model/store/stateStore.ts"

export const searchDialogStore = createStateStore({ open: false })

export const openSearchDialog = (): void => {
  // Its commands act on the half of the window that had the focus until now.
  setFocusedSide(focusedSide())
  searchDialogStore.setState({ open: true })
}

export const closeSearchDialog = (): void => searchDialogStore.setState({ open: false })

export const toggleSearchDialog = (): void => {
  if (searchDialogStore.getState().open) closeSearchDialog()
  else openSearchDialog()
}
