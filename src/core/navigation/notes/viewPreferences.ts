/** How the user has set structure trees and graphs. */

import { accountPref } from "#data/prefs/accountPrefs.ts"
import { choiceCodec, setPref, textCodec } from "#data/prefs/preference.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { openPanelTool } from "../tabs/panel.ts"

// Graphs

const graphShapes = ["classic", "brain", "3d"] as const

export type GraphShape = (typeof graphShapes)[number]

/**
 * A stored text that is none of the shapes reads as `classic`.
 */
export const graphShapePref = accountPref<GraphShape>("graphShape", choiceCodec(graphShapes))

export const setGraphShape = (shape: GraphShape): void => setPref(graphShapePref, shape)

/**
 * Any stored text but `off` reads as on, so an odd value leaves the sound on.
 */
export const graphSoundPref = accountPref<boolean>(
  "graphSound",
  textCodec({ parse: raw => raw !== "off", serialize: on => (on ? "on" : "off") }),
)

const graphPaces = ["normal", "fast", "ultrafast"] as const

export type GraphPace = (typeof graphPaces)[number]

export const graphPacePref = accountPref<GraphPace>("graphPace", choiceCodec(graphPaces))

/** How many times faster the graph replays its growth. */
export const graphPaceSpeeds: Readonly<Record<GraphPace, number>> = {
  normal: 3,
  fast: 10,
  ultrafast: 30,
}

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

/**
 * Takes each filter by itself, so one bad value doesn't reset the others. The result has just the
 * three known names; others in the stored object are dropped.
 */
const filterFrom = (stored: unknown, fallback: GraphFilter): GraphFilter => {
  const values = isRecord(stored) ? stored : {}
  const read = (name: keyof GraphFilter) => {
    const value = values[name]
    // The check is for the type and not for truth, so a stored `false` holds, while 0 or a text
    // gives way to the fallback.
    return typeof value === "boolean" ? value : fallback[name]
  }
  return { tags: read("tags"), blockRefs: read("blockRefs"), time: read("time") }
}

/**
 * Text that holds no JSON object gives the defaults for both graphs. They differ in `time`: the
 * notes of days and periods start hidden in the global graph and shown in the local one.
 */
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

const treeForms = ["outline", "mindmap"] as const

export type TreeForm = (typeof treeForms)[number]

export const treeFormPref = accountPref<TreeForm>("treeForm", choiceCodec(treeForms))

/** How many levels are open, 0 for all of them. Null until the user has chosen. */
type TreeLevel = 0 | 1 | 2 | 3 | 4 | null

const treeLevels = [0, 1, 2, 3, 4] as const

export const treeLevelPref = accountPref<TreeLevel>(
  "treeLevel",
  textCodec<TreeLevel>({
    // Levels are compared as text, because `Number("")` would turn an empty text into 0, which
    // means all levels. The `??` keeps a level of 0 that was found, where `||` would make it null.
    parse: raw => treeLevels.find(level => String(level) === raw) ?? null,
    serialize: level => (level === null ? null : String(level)),
  }),
)

// Opening the tree

type KnowledgeTreeMode = "focus" | "fullscreen"

const treeEvent = "plenk-os:tree"

/**
 * Holds one request at most: a newer one replaces it, and `takeKnowledgeTreeMode` empties it.
 */
let requested: KnowledgeTreeMode | null = null

/** Opens the tree. If the tree's code isn't loaded yet, the tree reads `requested` once it is. */
export const openKnowledgeTree = (fullscreen = false): void => {
  // The event comes last because its listeners run before `dispatchEvent` returns. By then the
  // mode must be there to take, and the form and the panel must be set.
  requested = fullscreen ? "fullscreen" : "focus"
  setPref(treeFormPref, "mindmap")
  openPanelTool("tree")
  window.dispatchEvent(new Event(treeEvent))
}

/**
 * Reading uses the request up, so a tree that is shown again later doesn't repeat the mode.
 */
export const takeKnowledgeTreeMode = (): KnowledgeTreeMode | null => {
  const mode = requested
  requested = null
  return mode
}

/**
 * The event carries no mode; a listener gets it from `takeKnowledgeTreeMode`. Call the returned
 * function to stop listening.
 */
export const onKnowledgeTreeRequest = (listener: () => void): (() => void) => {
  window.addEventListener(treeEvent, listener)
  return () => window.removeEventListener(treeEvent, listener)
}
