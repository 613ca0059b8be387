/** Turns lines into notes and tasks. The code that does it loads later. */
import { registerPreload } from "#core/navigation/dialogs/lazyComponents.tsx"
import { type Issue, toIssue } from "#model/errors/appError.ts"
import { currentBlocks } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"

interface ConversionState {
  /** The block that is to become a note; null while the dialog is closed. */
  readonly request: {
    readonly sourceId: string
    readonly blockId: string
    readonly pane: string
  } | null
  /** The reason why a conversion without a dialog has failed. */
  readonly error: Issue | string | null
}

export const conversionStore = createStateStore<ConversionState>({ request: null, error: null })

export const openConversion = (sourceId: string, blockId: string, pane: string): void =>
  conversionStore.setState({ request: { sourceId, blockId, pane } })

export const closeConversion = (): void => conversionStore.setState({ request: null })

const load = () => import("./convertToTasks.ts")
registerPreload(load)

export const convertSelectionToTasks = (
  objectId: string,
  ids: readonly string[],
  pane: string,
): void => {
  if (!ids.length) return
  load()
    .then(({ convertToTasks }) => convertToTasks(objectId, ids, pane))
    .catch(error => conversionStore.setState({ error: toIssue(error) }))
}

/** False if no line is selected and none has the caret. */
export const convertCurrentToTasks = (): boolean => {
  const state = outlineStore.getState()
  const current = currentBlocks(state)
  const objectId = current && state.panes.get(current.pane)?.objectId
  if (!objectId) return false
  convertSelectionToTasks(objectId, current.ids, current.pane)
  return true
}
