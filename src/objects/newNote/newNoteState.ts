/** The state of the popover for a new note, which is shown by a row of the sidebar. */
import { zenStore } from "#core/navigation/tabs/zen.ts"
import { createStateStore } from "#model/store/stateStore.ts"

interface NewNotePopoverState {
  readonly open: boolean
  /** How many rows for a new note are on the page. */
  readonly mounted: number
}

export const newNotePopoverState = createStateStore<NewNotePopoverState>({
  open: false,
  mounted: 0,
})

const { getState, setState } = newNotePopoverState

export const setNewNoteOpen = (open: boolean): void => setState({ open })

/** False if no row for a new note is visible. */
export const openNewNote = (): boolean => {
  const { on, side } = zenStore.getState()
  if (getState().mounted === 0 || (on && side === "main")) return false
  setNewNoteOpen(true)
  return true
}

/** Called by each row. Returns a function for when it is unmounted. */
export const hostNewNote = (): (() => void) => {
  setState(({ mounted }) => ({ mounted: mounted + 1 }))
  return () =>
    setState(({ mounted, open }) => ({ mounted: mounted - 1, open: open && mounted > 1 }))
}
