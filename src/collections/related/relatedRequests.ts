import { isServerBusy } from "#data/api/apiClient.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import {
  nextRelatedShown,
  parseRelatedResponse,
  type RelatedAnswer,
  type RelatedProblem,
  type ShownRelated,
} from "./relatedAnswer.ts"

const wantedNotes = 10

export const relatedPanelStore = createStateStore<{
  readonly shown: ShownRelated | null
  /** The note that was asked about last. */
  readonly asked: string | null
  readonly loading: boolean
}>({ shown: null, asked: null, loading: false })

let running = new AbortController()

const ask = async (
  objectId: string,
  signal: AbortSignal,
): Promise<RelatedAnswer | RelatedProblem> => {
  const lost = () => (navigator.onLine ? "failed" : "offline")
  try {
    const { result } = await dataStore.relatedNotes({ objectId, limit: wantedNotes, signal })
    return parseRelatedResponse(result) ?? lost()
  } catch (error) {
    return isServerBusy(error) ? "busy" : lost()
  }
}

/** Only the answer to the last question counts. */
const requestRelatedNotes = async (objectId: string): Promise<void> => {
  running.abort()
  const request = new AbortController()
  running = request
  relatedPanelStore.setState({ asked: objectId, loading: true })
  const outcome = await ask(objectId, request.signal)
  if (running !== request) return
  relatedPanelStore.setState(({ shown }) => ({
    loading: false,
    shown: nextRelatedShown(shown, objectId, outcome),
  }))
}

/** The panel was opened, or the note in it changed: what failed or wasn't ready is asked for again. */
export const requestWhereMissing = (objectId: string): void => {
  const { asked, shown } = relatedPanelStore.getState()
  const isMissing =
    shown?.objectId === objectId &&
    (shown.problem ||
      shown.answer?.status === "pending" ||
      shown.answer?.status === "not_applicable")
  if (asked !== objectId || isMissing) void requestRelatedNotes(objectId)
}
