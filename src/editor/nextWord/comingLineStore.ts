import { createStateStore } from "#model/store/stateStore.ts"

/** What the page shows of the line that is about to come, at the end of the text or in its place. */
interface ShownLine {
  readonly pane: string
  /** The id of the note, and the day or path of the page that waits for it while it is made. */
  readonly pages: readonly (string | null)[]
  readonly text: string
}

export const comingLineStore = createStateStore<{ readonly line: ShownLine | null }>({ line: null })
