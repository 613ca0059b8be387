import { focusedSide, pressedPlace, rememberPressedPlace } from "#core/navigation/tabs/focusSide.ts"
import { createStateStore } from "#model/store/stateStore.ts"

export const searchDialogStore = createStateStore({ open: false })

export const openSearchDialog = (): void => {
  // Commands of the palette act on the half of the window that has the focus before it opens.
  rememberPressedPlace({ ...pressedPlace(), side: focusedSide() })
  searchDialogStore.setState({ open: true })
}

export const closeSearchDialog = (): void => searchDialogStore.setState({ open: false })

export const toggleSearchDialog = (): void => {
  if (searchDialogStore.getState().open) closeSearchDialog()
  else openSearchDialog()
}
