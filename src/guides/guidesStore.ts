/** The guides, and which steps the user has done. Empty until start-up has read them. */
import type { Guide, StepTimes, UserGuideState } from "#exchange/parseGuides.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import { createStateStore } from "#model/store/stateStore.ts"

export interface GuidesState {
  readonly loaded: boolean
  readonly guides: readonly Guide[]
  /** The user's progress by the id of the guide. */
  readonly states: ReadonlyMap<string, UserGuideState>
  readonly nickname: string | null
  /** Steps that were just done, by guide, until their stored state is read. */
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

type StepTest = (guideId: string, stepId: string) => boolean

let stepTest: StepTest = () => false

export const setGuideStepDoneHook = (test: StepTest): void => {
  stepTest = test
}

/** Used by the dialog for printing. No step counts as done until start-up has read the guides. */
export const isGuideStepDone: StepTest = (guideId, stepId) => stepTest(guideId, stepId)

/** The guide that the account menu opens. */
export const onboardingId = "onboarding"

export const hasOnboardingNote = ({ guides }: GuidesState): boolean =>
  guides.some(({ id, landing }) => id === onboardingId && landing.kind === "doc")

export type GuideTrigger = "auto" | "whatsNew"

/** The guide that is being offered, and the reason for it. */
export const guideModalStore = createStateStore<{
  readonly guide: Guide | null
  readonly trigger: GuideTrigger | null
}>({ guide: null, trigger: null })

// Choosing the guide to offer, and addressing the user

type States = ReadonlyMap<string, UserGuideState>

export const isGuideActive = (
  { startsAt, endsAt }: Pick<Guide, "startsAt" | "endsAt">,
  time: number,
): boolean => startsAt <= time && (endsAt === null || time < endsAt)

/** Guides with a higher priority come first, then newer ones, then the order of the list. */
const firstOf = (candidates: readonly Guide[]): Guide | null =>
  [...candidates].sort(
    (a, b) => b.priority - a.priority || b.startsAt - a.startsAt || a.sort - b.sort,
  )[0] ?? null

/** The guide to offer without being asked, at most one per day. */
export const pickAutoGuide = (
  guides: readonly Guide[],
  states: States,
  now: number,
): Guide | null => {
  const isSoon = [...states.values()].some(({ seenAt }) => seenAt !== null && now - seenAt < dayMs)
  return firstOf(
    guides.filter(guide => {
      const { entry } = guide
      const { startedAt, dismissedAt, completedAt } = states.get(guide.id) ?? {}
      return (
        entry.trigger === "auto" &&
        entry.modal &&
        isGuideActive(guide, now) &&
        (startedAt ?? dismissedAt ?? completedAt) == null &&
        (!isSoon || entry.throttle === false)
      )
    }),
  )
}

/** The guide that the sidebar offers until it is done or declined. */
export const pickWhatsNewGuide = (
  guides: readonly Guide[],
  states: States,
  now: number,
): Guide | null =>
  firstOf(
    guides.filter(guide => {
      const { dismissedAt, completedAt } = states.get(guide.id) ?? {}
      return (
        guide.entry.trigger === "whatsNew" &&
        isGuideActive(guide, now) &&
        (dismissedAt ?? completedAt) == null
      )
    }),
  )

/** Without a name, the comma before it is removed as well. */
export const fillNickname = (text: string, nickname: string | null): string => {
  const name = nickname?.trim() ?? ""
  return text
    .replace(/([,，]\s*)\{nickname\}/g, (_, comma: string) => (name ? comma + name : ""))
    .replaceAll("{nickname}", () => name)
}
