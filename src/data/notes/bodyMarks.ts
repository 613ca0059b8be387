import { createStateStore, type StateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"

/** Objects whose body is in a passing state that the screens show. */
interface MarkedBodies {
  readonly ids: ReadonlySet<string>
}

type BodyMarks = StateStore<MarkedBodies>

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

/** What stands there may give way to the real body at any time. */
export const isBodyLoading = (objectId: string): boolean =>
  [loadingMarks, rereadMarks].some(marks => marks.getState().ids.has(objectId))

export const useIsBodyLoading = (objectId: string): boolean => {
  const loads = useStateStore(loadingMarks, ({ ids }) => ids.has(objectId))
  const isReread = useStateStore(rereadMarks, ({ ids }) => ids.has(objectId))
  return loads || isReread
}
