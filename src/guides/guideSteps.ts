/** Steps are completed by using the application: every event is compared with the open steps. */

import type { Guide, GuideStep, StepTimes } from "#exchange/parseGuides.ts"
import { msToIso } from "#exchange/rowMappers.ts"
import { onAnyEvent } from "#model/events/eventsBus.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { recordGuideStep } from "./guideRows.ts"
import { type GuidesState, guidesStore, isGuideActive, isStepDone } from "./guidesStore.ts"

/**
 * Carries the period of its guide, because the index may be older than the event, and the period
 * is checked again when the event comes.
 */
interface OpenStep extends Pick<Guide, "startsAt" | "endsAt">, Pick<GuideStep, "where"> {
  readonly guideId: string
  readonly stepId: string
}

/** The open steps by the event that completes them. */
type StepIndex = ReadonlyMap<string, readonly OpenStep[]>

export const buildStepIndex = (
  state: Pick<GuidesState, "guides" | "states" | "optimistic">,
  now: number,
): StepIndex => {
  const index = new Map<string, OpenStep[]>()
  for (const { id: guideId, steps, startsAt, endsAt } of state.guides) {
    // Only guides that are over are left out. One that hasn't begun stays in the index, since its
    // start alone doesn't cause a rebuild.
    const isOver = endsAt !== null && endsAt <= now
    if (isOver || state.states.get(guideId)?.completedAt != null) continue
    for (const { id: stepId, on, where } of steps) {
      // Events of the guides themselves aren't caused by the user.
      if (on.startsWith("guide.") || isStepDone(state, guideId, stepId)) continue
      // Without a condition the key is left out instead of being set to undefined.
      const open = { guideId, stepId, startsAt, endsAt, ...(where && { where }) }
      index.set(on, [...(index.get(on) ?? []), open])
    }
  }
  return index
}

/**
 * Every named field has to be strictly equal, so a condition whose value is an object doesn't
 * match a payload with an equal copy. Without conditions any payload matches, even null.
 */
const matchStepWhere = (where: GuideStep["where"], payload: unknown): boolean => {
  const fields = isRecord(payload) ? payload : {}
  return Object.entries(where ?? {}).every(
    ([name, value]) => Object.hasOwn(fields, name) && fields[name] === value,
  )
}

export const stepsForEvent = (
  index: StepIndex,
  name: string,
  payload: unknown,
  time: number,
): readonly OpenStep[] =>
  (index.get(name) ?? []).filter(
    step => isGuideActive(step, time) && matchStepWhere(step.where, payload),
  )

/** Marks a step as done, or removes the mark if there is no time. */
const markStep = (guideId: string, stepId: string, time?: string): void =>
  guidesStore.setState(({ optimistic }) => {
    // Both maps are copied, since the subscriber in startStepTracking notices changes by reference
    // only. A map changed in place would leave the index as it was.
    const steps = new Map<string, string>(optimistic.get(guideId))
    if (time === undefined) steps.delete(stepId)
    else steps.set(stepId, time)
    const next = new Map<string, StepTimes>(optimistic)
    if (steps.size > 0) next.set(guideId, steps)
    else next.delete(guideId)
    return { optimistic: next }
  })

let isTracking = false

/**
 * Runs once per page. A second listener would have its own set of recorded steps and could write
 * the same step again.
 */
export const startStepTracking = (): void => {
  if (isTracking) return
  isTracking = true
  let index = buildStepIndex(guidesStore.getState(), Date.now())
  guidesStore.subscribe((state, previous) => {
    // Changes of other fields, such as the nickname, don't need a new index.
    const isSame =
      state.guides === previous.guides &&
      state.states === previous.states &&
      state.optimistic === previous.optimistic
    if (!isSame) index = buildStepIndex(state, Date.now())
  })
  // Keeps a step from being written again while its write is under way or after it has succeeded.
  const recorded = new Set<string>()
  onAnyEvent((name, payload, time) => {
    for (const { guideId, stepId } of stepsForEvent(index, name, payload, time)) {
      const key = `${guideId}:${stepId}`
      if (recorded.has(key)) continue
      recorded.add(key)
      const at = msToIso(time)
      // Marked before the write, so the step shows as done at once. The mark goes when a reload
      // finds the step stored.
      markStep(guideId, stepId, at)
      recordGuideStep(guideId, stepId, at).catch((error: unknown) => {
        // Undoing both the key and the mark reopens the step, so the next matching event tries
        // again.
        recorded.delete(key)
        markStep(guideId, stepId)
        console.error("[guides] record step", error)
      })
    }
  })
}
