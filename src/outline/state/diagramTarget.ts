/** The drawing that is open in the editor. Once that is closed, one goes on writing where one was. */
import { flushSync } from "react-dom"
import type { ObjectPart } from "#model/blocks/block.ts"
import type { CaretSnapshot } from "#model/store/outlineState.ts"
import { resumeWriting, setEditing } from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"
import { createStateStore } from "#model/store/stateStore.ts"

export interface DiagramTarget {
  readonly objectId: string
  readonly part: ObjectPart
  readonly blockId: string
}

export const diagramEditorTarget = createStateStore<{ readonly target: DiagramTarget | null }>({
  target: null,
})

let caret: CaretSnapshot | null = null

export const openDiagramEditor = (target: DiagramTarget): void => {
  caret = keepCaret()
  setEditing(null)
  diagramEditorTarget.setState({ target })
}

export const closeDiagramEditor = (): void => {
  // The page takes no focus before the editor is gone.
  flushSync(() => diagramEditorTarget.setState({ target: null }))
  resumeWriting(caret)
}
