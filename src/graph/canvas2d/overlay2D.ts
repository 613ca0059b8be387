/** The titles and marks above the drawn graph. */
import {
  anchorRingRadius,
  drawAnchorRing,
  drawBeads,
  drawSeenDot,
  drawSelectionRing,
  selectionRingRadius,
  trimSegment,
} from "../shared/focusMarks.ts"
import type { GraphPalette } from "../shared/graphPalette.ts"
import { drawLabels, type LabelCandidate, placeLabels } from "../shared/labelPlacement.ts"
import { nodeRadius, type SceneNode } from "../shared/sceneGraph.ts"
import type { SceneSelection } from "../shared/sceneSelection.ts"
import type { Camera2D } from "./camera2D.ts"

export interface OverlayFrame {
  readonly camera: Camera2D
  readonly selection: SceneSelection
  readonly palette: GraphPalette
  /** Those with the most links first. */
  readonly nodes: readonly SceneNode[]
  /** The one that is looked at: everything but it and its neighbours is dimmed. */
  readonly emphasised: SceneNode | null
  /** Others that are named in any case. */
  readonly named: readonly SceneNode[]
  /** Has the ring when none is selected. */
  readonly home: SceneNode | null
  /** How clearly the titles show that nobody asked for. */
  readonly titles: number
  /** Every title, whether or not they overlap. */
  readonly all: boolean
  /** The time since the last frame in sixtieths of a second. */
  readonly frames: number
}

interface NodeTitle extends LabelCandidate {
  readonly node: SceneNode
  readonly alpha: number
}

/** In pixels of the screen. */
export const screenRadius = (node: SceneNode, scale: number): number =>
  nodeRadius(node) * node.size * Math.sqrt(scale)

const mostTitles = 400

/** How much clearer a new title gets in a sixtieth of a second. */
const titleFade = 0.08

export class Overlay2D {
  private readonly canvas: HTMLCanvasElement
  private readonly context: CanvasRenderingContext2D | null
  private readonly font = `12px ${getComputedStyle(document.body).fontFamily}`
  private readonly widths = new Map<string, number>()
  /** How clearly the titles show that are on the screen: they come softly while notes move. */
  private clearness: ReadonlyMap<SceneNode, number> = new Map()
  private ratio = 1

  constructor(canvas: HTMLCanvasElement) {
    this.canvas = canvas
    this.context = canvas.getContext("2d")
  }

  resize(width: number, height: number, ratio: number): void {
    this.ratio = ratio
    this.canvas.width = Math.round(width * ratio)
    this.canvas.height = Math.round(height * ratio)
  }

  /** Answers whether titles are still getting clearer. */
  draw(frame: OverlayFrame): boolean {
    const { context, ratio } = this
    if (!context) return false
    const { width, height } = frame.camera
    context.setTransform(ratio, 0, 0, ratio, 0, 0)
    context.clearRect(0, 0, width, height)
    context.font = this.font
    this.drawMarks(context, frame)
    const options = { width, height, all: frame.all, minRadius: 0, limit: mostTitles }
    const titles = placeLabels(this.candidates(context, frame), options)
    const clearness = new Map<SceneNode, number>()
    for (const { node, forced } of titles) {
      const before = this.clearness.get(node) ?? 0
      clearness.set(node, forced ? 1 : Math.min(1, before + titleFade * frame.frames))
    }
    this.clearness = clearness
    const faded = titles.map(title => ({
      ...title,
      alpha: title.alpha * clearness.get(title.node)!,
    }))
    drawLabels(context, faded, frame.palette)
    return [...clearness.values()].some(value => value < 1)
  }

  private drawMarks(context: CanvasRenderingContext2D, frame: OverlayFrame): void {
    const { camera, selection, palette, emphasised, home } = frame
    const circle = (node: SceneNode) => {
      const { x, y } = camera.toScreen(node)
      return [x, y, screenRadius(node, camera.scale)] as const
    }
    const { anchor, selected, seen } = selection.state
    for (const node of seen) drawSeenDot(context, ...circle(node), palette.background)
    if (selection.node && selection.node === emphasised) {
      const [x, y, r] = circle(selection.node)
      const start = (anchor ? anchorRingRadius(r) : selectionRingRadius(r)) + 2
      const segments = selection.beadLines.map(near => {
        const end = circle(near)
        return this.isCrossed(camera, x, y, end[0], end[1])
          ? trimSegment(x, y, start, ...end)
          : null
      })
      drawBeads(context, segments, selection.beads, palette.focus)
    }
    if (anchor) drawAnchorRing(context, ...circle(anchor), palette.focus, palette.background)
    const ringed = selected ?? home
    if (ringed) drawSelectionRing(context, ...circle(ringed), palette.focus, palette.background)
  }

  /** Whether a line between the points may cross the screen. */
  private isCrossed({ width, height }: Camera2D, x1: number, y1: number, x2: number, y2: number) {
    return (
      Math.max(x1, x2) >= 0 &&
      Math.min(x1, x2) <= width &&
      Math.max(y1, y2) >= 0 &&
      Math.min(y1, y2) <= height
    )
  }

  /** The most important titles first. */
  private *candidates(
    context: CanvasRenderingContext2D,
    { camera, nodes, selection, emphasised, named, home, titles, all }: OverlayFrame,
  ): Generator<NodeTitle> {
    const { scale, width, height } = camera
    const { anchor, selected } = selection.state
    /** The title stands below the rings. */
    const reach = (node: SceneNode) => {
      const radius = screenRadius(node, scale)
      if (node === anchor) return anchorRingRadius(radius)
      return node === (selected ?? home) ? selectionRingRadius(radius) : radius
    }
    // Most notes are elsewhere, and the loop over all of them runs in every frame.
    const isNearby = ({ shown }: SceneNode) => {
      const x = shown[0]! * scale + camera.panX
      const y = shown[1]! * scale + camera.panY
      return x > -200 && x < width + 200 && y > -40 && y < height + 40
    }
    const candidate = (
      node: SceneNode,
      { forced = false, preferred = false, strong = false },
    ): NodeTitle => ({
      node,
      ...camera.toScreen(node),
      text: node.look.title,
      r: reach(node),
      width: this.widthOf(context, node.look.title),
      forced,
      preferred,
      strong,
      dim: emphasised !== null && !forced && !preferred,
      alpha: forced || preferred ? 1 : titles,
    })
    const done = new Set<SceneNode>()
    for (const node of emphasised ? [emphasised, ...named] : named) {
      if (done.has(node)) continue
      done.add(node)
      if (isNearby(node)) yield candidate(node, { forced: true, strong: true })
    }
    if (emphasised) {
      for (const node of nodes) {
        if (emphasised.near.has(node) && !done.has(node) && isNearby(node)) {
          yield candidate(node, { preferred: true })
        }
      }
    }
    if (!all && (emphasised || titles < 0.01)) return
    for (const node of nodes) {
      if (isNearby(node) && !done.has(node) && !emphasised?.near.has(node)) {
        yield candidate(node, {})
      }
    }
  }

  private widthOf(context: CanvasRenderingContext2D, text: string): number {
    const known = this.widths.get(text)
    if (known !== undefined) return known
    if (this.widths.size > 5000) this.widths.clear()
    const { width } = context.measureText(text)
    this.widths.set(text, width)
    return width
  }
}
