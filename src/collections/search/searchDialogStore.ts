import { createStateStore } from "#model/store/stateStore.ts"

export const searchDialogStore = createStateStore({ open: false })

export const openSearchDialog = (): void => searchDialogStore.setState({ open: true })
export const closeSearchDialog = (): void => searchDialogStore.setState({ open: false })
export const toggleSearchDialog = (): void =>
  searchDialogStore.setState(({ open }) => ({ open: !open }))
