/** Draws titles and marks above the graph. */

import { clamp } from "#shared/lib/clamp.ts"
import type { GraphPalette } from "./graphPalette.ts"
import { drawLabels, faintestTitle, type LabelCandidate, placeLabels } from "./labelPlacement.ts"
import { byWeight, type SceneNode } from "./sceneGraph.ts"
import type { SceneSelection } from "./sceneSelection.ts"
import {
  anchorRingRadius,
  drawAnchorRing,
  drawBeads,
  drawCrosshair,
  drawSeenDot,
  drawSelectionRing,
  selectionRingRadius,
  trimSegment,
} from "./selectionMarks.ts"

/** A circle in pixels of the screen. */
export interface ScreenCircle {
  readonly x: number
  readonly y: number
  readonly r: number
}

/** How places of the graph correspond to places on the screen. */
export interface ScreenView {
  readonly width: number
  readonly height: number
  /** Null for a node behind the camera. */
  circleOf(node: SceneNode): ScreenCircle | null
  /** Whether the node or its title may be on the screen. This is called for every node in every frame. */
  isNearby(node: SceneNode): boolean
}

export interface OverlayFrame {
  readonly view: ScreenView
  readonly selection: SceneSelection
  readonly palette: GraphPalette
  /** The nodes that may have a title if there is room, those with the most links first. */
  readonly nodes: readonly SceneNode[]
  /** The note in focus. Everything except for it and its neighbours is dimmed. */
  readonly emphasised: SceneNode | null
  /** Other notes that always have their titles. */
  readonly named: readonly SceneNode[]
  /** The note with the ring while none is selected. */
  readonly home: SceneNode | null
  /** How clearly a title is drawn, if it isn't one that is always shown. */
  readonly clarity: (node: SceneNode) => number
  /** Also shows titles of notes that have nothing to do with the emphasised one. */
  readonly all: boolean
  /** Marks the middle of the screen, where a captured pointer is. */
  readonly crosshair?: { readonly isOnNode: boolean } | null
  /** The time since the last frame in sixtieths of a second. */
  readonly frames: number
}

interface NodeTitle extends LabelCandidate {
  readonly node: SceneNode
  readonly alpha: number
}

type MeasuredTitle = Readonly<Record<"whole" | "short", Pick<LabelCandidate, "text" | "width">>>

const mostTitles = 400

/** A longer title would cover its neighbours, so it ends with "…" until its note is in focus. */
const longestTitle = 160

/**
 * The middle of a title whose node is at `x`. Beside an edge of the screen it moves inwards, or the
 * title would be cut off.
 */
const withinEdges = (x: number, titleWidth: number, width: number): number => {
  const half = titleWidth / 2 + 4
  return 2 * half > width ? x : clamp(x, Math.min(0, x) + half, Math.max(width, x) - half)
}

/** How much clearer a new title gets in a sixtieth of a second. */
const titleFade = 0.08

export class GraphOverlay {
  private readonly canvas: HTMLCanvasElement
  private readonly context: CanvasRenderingContext2D | null
  private readonly font = `12px ${getComputedStyle(document.body).fontFamily}`
  private readonly measured = new Map<string, MeasuredTitle>()
  /** How clear each title on the screen is. New titles fade in while notes move. */
  private clearness: ReadonlyMap<SceneNode, number> | null = null
  private ratio = 1
  /** Whether the last frame had nothing to draw. */
  private isBare = false

  constructor(canvas: HTMLCanvasElement) {
    this.canvas = canvas
    this.context = canvas.getContext("2d")
  }

  resize(width: number, height: number, ratio: number): void {
    this.ratio = ratio
    this.canvas.width = Math.round(width * ratio)
    this.canvas.height = Math.round(height * ratio)
  }

  /** Returns whether titles are still fading in. */
  draw(frame: OverlayFrame): boolean {
    const { context, ratio } = this
    if (!context) return false
    const { width, height } = frame.view
    context.font = this.font
    const options = { width, height, minRadius: 0, limit: mostTitles }
    const titles = placeLabels(this.candidates(context, frame), options)
    const clearness = new Map<SceneNode, number>()
    for (const { node, forced } of titles) {
      // In the first frame, titles are as clear as their notes, since another graph
      // may have shown them already.
      const before = this.clearness ? (this.clearness.get(node) ?? 0) : node.fade
      clearness.set(node, forced ? 1 : Math.min(1, before + titleFade * frame.frames))
    }
    this.clearness = clearness
    const isBare = titles.length === 0 && !frame.selection.node && !frame.home && !frame.crosshair
    // Clearing an empty canvas would take as long as everything else in a frame.
    if (isBare && this.isBare) return false
    this.isBare = isBare
    context.setTransform(ratio, 0, 0, ratio, 0, 0)
    context.clearRect(0, 0, width, height)
    this.drawMarks(context, frame)
    const faded = titles.map(title => ({
      ...title,
      alpha: title.alpha * clearness.get(title.node)!,
    }))
    drawLabels(context, faded, frame.palette)
    return [...clearness.values()].some(value => value < 1)
  }

  private drawMarks(context: CanvasRenderingContext2D, frame: OverlayFrame): void {
    const { view, selection, palette, emphasised, home, crosshair } = frame
    const { anchor, selected, seen } = selection.state
    for (const node of seen) {
      const circle = view.circleOf(node)
      if (circle) drawSeenDot(context, circle.x, circle.y, circle.r, palette.background)
    }
    const middle = selection.node && view.circleOf(selection.node)
    if (middle && selection.node === emphasised) {
      const { x, y, r } = middle
      const start = (anchor ? anchorRingRadius(r) : selectionRingRadius(r)) + 2
      const segments = selection.beadLines.map(near => {
        const end = view.circleOf(near)
        return end && this.isCrossed(view, x, y, end.x, end.y)
          ? trimSegment(x, y, start, end.x, end.y, end.r)
          : null
      })
      drawBeads(context, segments, selection.beads, palette.focus)
    }
    const ring = (node: SceneNode | null, draw: typeof drawSelectionRing) => {
      const circle = node && view.circleOf(node)
      if (circle) draw(context, circle.x, circle.y, circle.r, palette.focus, palette.background)
    }
    ring(anchor, drawAnchorRing)
    ring(selected ?? home, drawSelectionRing)
    if (crosshair) {
      const color = crosshair.isOnNode ? palette.focus : palette.label
      drawCrosshair(context, view.width / 2, view.height / 2, color, crosshair.isOnNode ? 1 : 0.6)
    }
  }

  /** Whether a line between the two points may cross the screen. */
  private isCrossed({ width, height }: ScreenView, x1: number, y1: number, x2: number, y2: number) {
    return (
      Math.max(x1, x2) >= 0 &&
      Math.min(x1, x2) <= width &&
      Math.max(y1, y2) >= 0 &&
      Math.min(y1, y2) <= height
    )
  }

  /** The titles that could be drawn, the most important ones first. */
  private *candidates(
    context: CanvasRenderingContext2D,
    { view, nodes, selection, emphasised, named, home, clarity, all }: OverlayFrame,
  ): Generator<NodeTitle> {
    const { anchor, selected } = selection.state
    /** The distance of the title from the node. Titles are drawn below the rings. */
    const reach = (node: SceneNode, radius: number) => {
      if (node === anchor) return anchorRingRadius(radius)
      return node === (selected ?? home) ? selectionRingRadius(radius) : radius
    }
    const candidate = (
      node: SceneNode,
      { forced = false, preferred = false, strong = false, alpha = 1 },
    ): NodeTitle => {
      const { x, y, r } = view.circleOf(node)!
      const title = this.measure(context, node.look.title)[forced ? "whole" : "short"]
      return {
        node,
        x: withinEdges(x, title.width, view.width),
        y,
        r: reach(node, r),
        ...title,
        forced,
        preferred,
        strong,
        dim: emphasised !== null && !forced && !preferred,
        alpha,
      }
    }
    const done = new Set<SceneNode>()
    for (const node of emphasised ? [emphasised, ...named] : named) {
      if (done.has(node)) continue
      done.add(node)
      if (view.isNearby(node)) yield candidate(node, { forced: true, strong: true })
    }
    if (emphasised) {
      for (const node of [...emphasised.near].sort(byWeight)) {
        if (!done.has(node) && view.isNearby(node)) yield candidate(node, { preferred: true })
      }
    }
    if (!all && emphasised) return
    for (const node of nodes) {
      const alpha = clarity(node)
      // Most notes are outside of the screen or too small.
      if (alpha < faintestTitle || !view.isNearby(node)) continue
      if (!done.has(node) && !emphasised?.near.has(node)) yield candidate(node, { alpha })
    }
  }

  private measure(context: CanvasRenderingContext2D, title: string): MeasuredTitle {
    const known = this.measured.get(title)
    if (known) return known
    if (this.measured.size > 5000) this.measured.clear()
    const textOf = (text: string) => ({ text, width: context.measureText(text).width })
    const whole = textOf(title)
    const letters = [...title]
    const fitting = (letters.length * longestTitle) / whole.width
    const isLong = fitting < letters.length
    const short = isLong ? textOf(`${letters.slice(0, fitting).join("").trimEnd()}…`) : whole
    const measured = { whole, short }
    this.measured.set(title, measured)
    return measured
  }
}
