import { isServerBusy } from "#data/api/apiClient.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { textOf } from "#shared/lib/textOf.ts"

// What the server says about related notes, and what the panel shows of it

export interface RelatedItem {
  readonly objectId: string
  /** The first words of the note. */
  readonly preview: string
}

const statuses = ["ready", "pending", "too_short", "not_applicable"] as const

interface RelatedAnswer {
  readonly status: (typeof statuses)[number]
  readonly items: readonly RelatedItem[]
}

export type RelatedProblem = "busy" | "offline" | "failed"

/** Null if the body isn't a valid answer. */
export const parseRelatedResponse = (body: unknown): RelatedAnswer | null => {
  const status = isRecord(body) && statuses.find(each => each === body.status)
  if (!status) return null
  if (status !== "ready") return { status, items: [] }
  const { items } = body as { readonly items?: unknown }
  if (!Array.isArray(items)) return null
  const byId = new Map<string, RelatedItem>()
  for (const item of items) {
    if (!isRecord(item) || typeof item.objectId !== "string" || !item.objectId) continue
    if (byId.has(item.objectId)) continue
    const preview = textOf(item.preview)
    byId.set(item.objectId, { objectId: item.objectId, preview })
  }
  return { status, items: [...byId.values()] }
}

interface ShownRelated {
  readonly objectId: string
  readonly answer: RelatedAnswer | null
  readonly problem: RelatedProblem | null
}

/** What the panel shows after an answer. After a failure, the last list for the same note stays. */
export const nextRelatedShown = (
  shown: ShownRelated | null,
  objectId: string,
  outcome: RelatedAnswer | RelatedProblem,
): ShownRelated => {
  if (typeof outcome !== "string") return { objectId, answer: outcome, problem: null }
  const known = shown?.objectId === objectId ? shown.answer : null
  return { objectId, answer: known, problem: outcome }
}

const wantedNotes = 10

export const relatedPanelStore = createStateStore<{
  readonly shown: ShownRelated | null
  /** The note of the last request. */
  readonly asked: string | null
  /** When that note had last been changed. */
  readonly askedState: number
  readonly loading: boolean
}>({ shown: null, asked: null, askedState: 0, loading: false })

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

/** Asks for related notes. A new request cancels the one before. */
const requestRelatedNotes = async (objectId: string, lastUpdated: number): Promise<void> => {
  running.abort()
  const request = new AbortController()
  running = request
  relatedPanelStore.setState({ asked: objectId, askedState: lastUpdated, loading: true })
  const outcome = await ask(objectId, request.signal)
  if (running !== request) return
  relatedPanelStore.setState(({ shown }) => ({
    loading: false,
    shown: nextRelatedShown(shown, objectId, outcome),
  }))
}

/** Whether the server had too little text of the note to compare it. */
export const wasTooShort = (shown: ShownRelated | null, objectId: string): boolean =>
  shown?.objectId === objectId && shown.answer?.status === "too_short"

/**
 * Called when the panel opens or its note changes. Asks again after a failure, when the answer wasn't
 * ready, and when a note that was too short has been changed.
 */
export const requestWhereMissing = (objectId: string, lastUpdated: number): void => {
  const { asked, askedState, shown } = relatedPanelStore.getState()
  const isLonger = wasTooShort(shown, objectId) && lastUpdated > askedState
  const isMissing =
    shown?.objectId === objectId &&
    (shown.problem ||
      shown.answer?.status === "pending" ||
      shown.answer?.status === "not_applicable")
  if (asked !== objectId || isMissing || isLonger) void requestRelatedNotes(objectId, lastUpdated)
}
