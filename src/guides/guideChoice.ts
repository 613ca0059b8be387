/** Which guide is offered, and how it addresses the user. */
import type { Guide, UserGuideState } from "#exchange/parseGuides.ts"

type States = ReadonlyMap<string, UserGuideState>

const dayMs = 86_400_000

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
