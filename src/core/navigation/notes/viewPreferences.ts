/** How the user has set structure trees and graphs. */

import { accountPref } from "#data/prefs/accountPrefs.ts"
import { type PrefCodec, setPref, textCodec } from "#data/prefs/preference.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { openPanelTool } from "../tabs/panel.ts"

/** Stores one of several words. Any other stored text is read as the first of them. */
const choiceCodec = <Choice extends string>(
  choices: readonly [Choice, ...Choice[]],
): PrefCodec<Choice> =>
  textCodec<Choice>({
    parse: raw => choices.find(choice => choice === raw) ?? choices[0],
    serialize: choice => choice,
  })

// Graphs

export type GraphShape = "classic" | "brain" | "3d"

export const graphShapePref = accountPref<GraphShape>(
  "graphShape",
  choiceCodec(["classic", "brain", "3d"]),
)

export const setGraphShape = (shape: GraphShape): void => setPref(graphShapePref, shape)

export const graphSoundPref = accountPref<boolean>(
  "graphSound",
  textCodec({ parse: raw => raw !== "off", serialize: on => (on ? "on" : "off") }),
)

/** How many times faster the graph replays its growth. */
export const graphPaceSpeeds = { normal: 3, fast: 10, ultrafast: 30 } as const

export type GraphPace = keyof typeof graphPaceSpeeds

export const graphPacePref = accountPref<GraphPace>(
  "graphPace",
  choiceCodec(["normal", "fast", "ultrafast"]),
)

export interface GraphFilter {
  readonly tags: boolean
  readonly blockRefs: boolean
  /** Whether the notes of days and periods are shown. */
  readonly time: boolean
}

export interface GraphFilters {
  readonly global: GraphFilter
  readonly local: GraphFilter
}

const filterFrom = (stored: unknown, fallback: GraphFilter): GraphFilter => {
  const values = isRecord(stored) ? stored : {}
  const read = (name: keyof GraphFilter) => {
    const value = values[name]
    return typeof value === "boolean" ? value : fallback[name]
  }
  return { tags: read("tags"), blockRefs: read("blockRefs"), time: read("time") }
}

export const parseGraphFilters = (text: string | null): GraphFilters => {
  const parsed = parseJsonText(text)
  const stored = isRecord(parsed) ? parsed : {}
  return {
    global: filterFrom(stored.global, { tags: true, blockRefs: true, time: false }),
    local: filterFrom(stored.local, { tags: true, blockRefs: true, time: true }),
  }
}

export const graphFiltersPref = accountPref<GraphFilters>(
  "graphFilters",
  textCodec({ parse: parseGraphFilters, serialize: filters => JSON.stringify(filters) }),
)

// The structure tree

export type TreeForm = "outline" | "mindmap"

export const treeFormPref = accountPref<TreeForm>("treeForm", choiceCodec(["outline", "mindmap"]))

/** How many levels are open, 0 for all of them. Null until the user has chosen. */
type TreeLevel = 0 | 1 | 2 | 3 | 4 | null

const treeLevels = [0, 1, 2, 3, 4] as const

export const treeLevelPref = accountPref<TreeLevel>(
  "treeLevel",
  textCodec<TreeLevel>({
    parse: raw => treeLevels.find(level => String(level) === raw) ?? null,
    serialize: level => (level === null ? null : String(level)),
  }),
)

// Opening the tree

type KnowledgeTreeMode = "focus" | "fullscreen"

const treeEvent = "plenk-os:tree"

let requested: KnowledgeTreeMode | null = null

/** Asks for the tree. If its code has yet to load, it reads the mode afterwards. */
export const openKnowledgeTree = (fullscreen = false): void => {
  requested = fullscreen ? "fullscreen" : "focus"
  setPref(treeFormPref, "mindmap")
  openPanelTool("tree")
  window.dispatchEvent(new Event(treeEvent))
}

export const takeKnowledgeTreeMode = (): KnowledgeTreeMode | null => {
  const mode = requested
  requested = null
  return mode
}

export const onKnowledgeTreeRequest = (listener: () => void): (() => void) => {
  window.addEventListener(treeEvent, listener)
  return () => window.removeEventListener(treeEvent, listener)
}
