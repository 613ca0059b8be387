import { throwLater } from "./throwLater.ts"

/**
 * The phases in which a page ends: text that is still in a field goes into its note, changes are saved, and
 * the page leaves a record of itself to the next one.
 */
const phases = ["take", "save", "leave"] as const
type EndPhase = (typeof phases)[number]

interface EndStep {
  readonly close: () => void
  readonly hide: (() => void) | undefined
}

const steps: Readonly<Record<EndPhase, Set<EndStep>>> = {
  take: new Set(),
  save: new Set(),
  leave: new Set(),
}

/**
 * Runs `step` when the page closes, after the steps that were added to the same phase before. `hide` runs when
 * the page is only hidden: a phone may then end it without any further event, but the user may also come
 * back. Returns the function that removes both.
 */
export const atPageEnd = (phase: EndPhase, step: () => void, hide?: () => void): (() => void) => {
  const added: EndStep = { close: step, hide }
  steps[phase].add(added)
  return () => void steps[phase].delete(added)
}

const run = (end: keyof EndStep): void => {
  for (const phase of phases) {
    for (const step of steps[phase]) {
      try {
        step[end]?.()
      } catch (error) {
        throwLater(error)
      }
    }
  }
}

globalThis.addEventListener?.("pagehide", () => run("close"))
globalThis.document?.addEventListener("visibilitychange", () => {
  if (document.visibilityState === "hidden") run("hide")
})
