import type { Guide } from "#exchange/parseGuides.ts"
import { createStateStore } from "#model/store/stateStore.ts"

export type GuideTrigger = "auto" | "whatsNew"

/** The guide that introduces itself, and what has brought it up. */
export const guideModalStore = createStateStore<{
  readonly guide: Guide | null
  readonly trigger: GuideTrigger | null
}>({ guide: null, trigger: null })
