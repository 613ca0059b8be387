/** Further tabs for the section under a note. Start-up registers them. */
import type { LucideIcon } from "lucide-react"
import type { ReactNode } from "react"
import type { OutlineState } from "#model/store/outlineState.ts"

export interface BacklinkTabView {
  /** How many entries the tab has. An empty tab isn't shown. */
  readonly count: number
  readonly icon: LucideIcon
  readonly label: string
  readonly body?: ReactNode
}

type ExtraTab = "tasks" | "period" | "day"

/** The hook that draws a tab. All of these hooks are called at every drawing, in the same order. */
type UseTab = (note: {
  readonly objectId: string
  readonly day?: string | undefined
  readonly objects: OutlineState["objects"]
}) => BacklinkTabView

type ExtraTabs = Readonly<Partial<Record<ExtraTab, UseTab>>>

export let extraTabs: ExtraTabs = {}

export const registerBacklinkTabs = (tabs: ExtraTabs): void => {
  extraTabs = tabs
}

export const backlinkTabOrder = [
  "tasks",
  "period",
  "backlinks",
  "mentions",
  "children",
  "day",
] as const

export type BacklinkTab = (typeof backlinkTabOrder)[number]

/** The chosen tab if it has entries, else the first one that has any. */
export const pickBacklinkTab = (
  chosen: BacklinkTab,
  counts: Readonly<Record<BacklinkTab, number>>,
): BacklinkTab | null =>
  counts[chosen] > 0 ? chosen : (backlinkTabOrder.find(tab => counts[tab] > 0) ?? null)
