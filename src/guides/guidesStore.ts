/** The guides and how far the user has come. Empty until start-up has read them. */
import type { Guide, StepTimes, UserGuideState } from "#exchange/parseGuides.ts"
import { dayMs } from "#model/dates/dayMath.ts"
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

type StepTest = (guideId: string, stepId: string) => boolean

let stepTest: StepTest = () => false

export const setGuideStepDoneHook = (test: StepTest): void => {
  stepTest = test
}

/** What printing asks; until start-up has read the guides no step is done. */
export const isGuideStepDone: StepTest = (guideId, stepId) => stepTest(guideId, stepId)

/** The guide that the account menu leads to. */
export const onboardingId = "onboarding"

export const hasOnboardingNote = ({ guides }: GuidesState): boolean =>
  guides.some(({ id, landing }) => id === onboardingId && landing.kind === "doc")

export type GuideTrigger = "auto" | "whatsNew"

/** The guide that introduces itself, and what has brought it up. */
export const guideModalStore = createStateStore<{
  readonly guide: Guide | null
  readonly trigger: GuideTrigger | null
}>({ guide: null, trigger: null })

// Which guide is offered, and how it addresses the user

type States = ReadonlyMap<string, UserGuideState>

export const isGuideActive = (
  { startsAt, endsAt }: Pick<Guide, "startsAt" | "endsAt">,
  time: number,
): boolean => startsAt <= time && (endsAt === null || time < endsAt)

/** Of equals the first holds: guides are listed in their order. */
const firstOf = (candidates: readonly Guide[]): Guide | null =>
  [...candidates].sort(
    (a, b) => b.priority - a.priority || b.startsAt - a.startsAt || a.sort - b.sort,
  )[0] ?? null

/** The guide that may come by itself. Nobody gets two of them within a day. */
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

/** The guide that stands in the sidebar until it is done or declined. */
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

/** A greeting without a name loses its comma, too. */
export const fillNickname = (text: string, nickname: string | null): string => {
  const name = nickname?.trim() ?? ""
  return text
    .replace(/([,，]\s*)\{nickname\}/g, (_, comma: string) => (name ? comma + name : ""))
    .replaceAll("{nickname}", () => name)
}
