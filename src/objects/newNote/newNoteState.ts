/** The popover with the form for a new note. The sidebar's rows host it. */
import { zenStore } from "#core/navigation/tabs/zen.ts"
import { createStateStore } from "#model/store/stateStore.ts"

interface NewNotePopoverState {
  readonly open: boolean
  /** How many rows can show it. */
  readonly mounted: number
}

export const newNotePopoverState = createStateStore<NewNotePopoverState>({
  open: false,
  mounted: 0,
})

const { getState, setState } = newNotePopoverState

export const setNewNoteOpen = (open: boolean): void => setState({ open })

/** Answers false where no row is to be seen. */
export const openNewNote = (): boolean => {
  const { on, side } = zenStore.getState()
  if (getState().mounted === 0 || (on && side === "main")) return false
  setNewNoteOpen(true)
  return true
}

/** For a row's lifetime. */
export const hostNewNote = (): (() => void) => {
  setState(({ mounted }) => ({ mounted: mounted + 1 }))
  return () =>
    setState(({ mounted, open }) => ({ mounted: mounted - 1, open: open && mounted > 1 }))
}
