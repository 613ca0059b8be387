import { createStateStore, type StateStore } from "#model/store/stateStore.ts"

/** Objects whose body is in a passing state that the screens show. */
interface MarkedBodies {
  readonly ids: ReadonlySet<string>
}

export type BodyMarks = StateStore<MarkedBodies>

const createMarks = (): BodyMarks => createStateStore<MarkedBodies>({ ids: new Set() })

/** Bodies that show a placeholder until they are read again. */
export const rereadMarks = createMarks()

/** Notes that the main pane shows while their body loads. */
export const loadingMarks = createMarks()

export const setBodyMark = (marks: BodyMarks, objectId: string, isSet: boolean): void =>
  marks.setState(({ ids }) => {
    if (ids.has(objectId) === isSet) return {}
    const next = new Set(ids)
    if (isSet) next.add(objectId)
    else next.delete(objectId)
    return { ids: next }
  })
