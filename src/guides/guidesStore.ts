/** The guides and how far the user has come. Empty until start-up has read them. */

import type { Guide, StepTimes, UserGuideState } from "#exchange/parseGuides.ts"
import { createStateStore } from "#model/store/stateStore.ts"

export interface GuidesState {
  readonly loaded: boolean
  readonly guides: readonly Guide[]
  /** By the id of the guide. */
  readonly states: ReadonlyMap<string, UserGuideState>
  readonly nickname: string | null
  /** Steps that were done just now, by guide, until their row has been read again. */
  readonly optimistic: ReadonlyMap<string, StepTimes>
}

export const guidesStore = createStateStore<GuidesState>({
  loaded: false,
  guides: [],
  states: new Map(),
  nickname: null,
  optimistic: new Map(),
})

export const isStepDone = (
  { states, optimistic }: Pick<GuidesState, "states" | "optimistic">,
  guideId: string,
  stepId: string,
): boolean =>
  Boolean(states.get(guideId)?.steps.has(stepId) || optimistic.get(guideId)?.has(stepId))

/** The guide that the account menu leads to. */
export const onboardingId = "onboarding"

export const hasOnboardingNote = ({ guides }: GuidesState): boolean =>
  guides.some(({ id, landing }) => id === onboardingId && landing.kind === "doc")
