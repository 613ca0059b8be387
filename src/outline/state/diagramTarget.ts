/** The drawing that is open in the editor. */
import type { ObjectPart } from "#model/blocks/block.ts"
import { createStateStore } from "#model/store/stateStore.ts"

export interface DiagramTarget {
  readonly objectId: string
  readonly part: ObjectPart
  readonly blockId: string
}

export const diagramEditorTarget = createStateStore<{ readonly target: DiagramTarget | null }>({
  target: null,
})

/** Must be called after the caret has left the text. */
export const openDiagramEditor = (target: DiagramTarget): void =>
  diagramEditorTarget.setState({ target })

export const closeDiagramEditor = (): void => diagramEditorTarget.setState({ target: null })
