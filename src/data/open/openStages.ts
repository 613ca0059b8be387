/** How long each stage of opening the device database took, for reports of a failed open. */
export interface OpenStageSnapshot {
  readonly openStage: string
  readonly openStageMs: number
  readonly openSinceMs: number
  readonly openStagesMs: Readonly<Record<string, number>>
}

let startedAt: number | null = null
let current: { readonly stage: string; readonly at: number } | null = null
let finished: Record<string, number> = {}
let done = false

const clockNow = () => performance.now()

export const startOpenStages = (now = clockNow()): void => {
  startedAt = now
  current = { stage: "start", at: now }
  finished = {}
  done = false
}

const recordCurrent = (now: number) => {
  if (current) finished[current.stage] = Math.round(now - current.at)
}

export const enterOpenStage = (stage: string, now = clockNow()): void => {
  // Without an earlier call to `startOpenStages`, the first stage entered starts the clock.
  startedAt ??= now
  recordCurrent(now)
  current = { stage, at: now }
}

export const finishOpenStages = (now = clockNow()): void => {
  recordCurrent(now)
  current = null
  done = true
}

export const openStagesDone = (): boolean => done

/**
 * The running stage joins `openStagesMs` only when the next one begins: with a start at 0,
 * "connect" entered at 100 and "known" at 250, a snapshot at 400 has `openStage` "known",
 * `openStageMs` 150, `openSinceMs` 400 and `openStagesMs` { start: 100, connect: 150 }. The copy
 * keeps later stages out of it.
 */
export const openStageSnapshot = (now = clockNow()): OpenStageSnapshot => ({
  openStage: current?.stage ?? (done ? "done" : "none"),
  openStageMs: current ? Math.round(now - current.at) : 0,
  openSinceMs: startedAt === null ? 0 : Math.round(now - startedAt),
  openStagesMs: { ...finished },
})
