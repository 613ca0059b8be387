import { createStateStore } from "./stateStore.ts"

/** The walk of the right panel's graph: it begins at the first object seen and stays centred there. */
interface GraphWalk {
  readonly started: boolean
  readonly center?: string
  readonly seen?: string
}

export const graphCenterStore = createStateStore<GraphWalk>({ started: false })

export const setGraphCenter = (objectId: string): void =>
  graphCenterStore.setState({ started: true, center: objectId })

/** The walk after an object came into view. */
export const seeGraphObject = (walk: GraphWalk, objectId: string): GraphWalk => {
  if (walk.started && walk.seen === objectId) return walk
  return { started: true, center: walk.center ?? objectId, seen: objectId }
}
