/** Further tabs of the section under a note, which start-up registers. */
import type { LucideIcon } from "lucide-react"
import type { ReactNode } from "react"
import type { OutlineState } from "#model/store/outlineState.ts"

export interface BacklinkTabView {
  /** A tab without anything in it is not shown. */
  readonly count: number
  readonly icon: LucideIcon
  readonly label: string
  readonly body?: ReactNode
}

type ExtraTab = "tasks" | "period" | "day"

/** It may use hooks: all of them are called each time, in the same order. */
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

/** The chosen tab while there is something in it, else the first that has. */
export const pickBacklinkTab = (
  chosen: BacklinkTab,
  counts: Readonly<Record<BacklinkTab, number>>,
): BacklinkTab | null =>
  counts[chosen] > 0 ? chosen : (backlinkTabOrder.find(tab => counts[tab] > 0) ?? null)
