/** What the screen around a graph and the graph itself, flat or deep, expect of each other. */

import type { ClickKeys } from "#core/navigation/links/linkClicks.tsx"
import type { GraphPace } from "#core/navigation/notes/viewPreferences.ts"
import type { GraphPalette } from "./graphPalette.ts"
import type { GrowthPlan } from "./growthPlan.ts"
import type { GraphProgress } from "./growthPlayer.ts"
import type { SceneData } from "./sceneGraph.ts"

export interface GraphCanvasHooks {
  /** A note was clicked. */
  readonly onOpen: (id: string, event: ClickKeys) => void
  /** The user selected a note of the global graph, or none. */
  readonly onSelect: (id: string | null) => void
  /** A note of a local graph was clicked twice. */
  readonly onRecenter: (id: string) => void
  /** Null once the growth has been replayed. */
  readonly onProgress: (progress: GraphProgress | null) => void
  readonly onPlayEnd: () => void
  /** The first notes are drawn. */
  readonly onReady: () => void
  readonly onError: (message: string) => void
}

/** Asking for the same note again is a new request. */
export interface NodeRequest {
  readonly id: string
  readonly revision: number
}

export interface GraphCanvas {
  setTheme(palette: GraphPalette): void
  setData(data: SceneData): void
  play(plan: GrowthPlan, pace: GraphPace): void
  stop(): void
  setPace(pace: GraphPace): void
  /** Also when the user has looked elsewhere. */
  showAll(): void
  /** Goes to the note and names it. */
  focus(id: string | null): void
  /** As if the note had been clicked. */
  selectNode(id: string): void
  /** Without waiting for the next frame. */
  drawNow(): void
  destroy(): void
}
