import { outlineStore } from "./outlineStore.ts"
import { onceState } from "./stateStore.ts"

/** Resolves once the page knows the notes of the device; at once from then on. */
export const notesRead = (): Promise<void> =>
  new Promise(resolve =>
    onceState(outlineStore, ({ saveState }) => saveState !== "loading", resolve),
  )
