/** Handles clicks on a graph, and the key that takes them back. */
import { isNewTabGesture } from "#core/navigation/links/linkClicks.tsx"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import type { SceneNode } from "./sceneGraph.ts"
import {
  isAtTap,
  isDoubleTap,
  type LastTap,
  type SceneSelection,
  type SelectionEvent,
} from "./sceneSelection.ts"
import type { GraphCanvasHooks } from "./useGraphCanvas.tsx"

/** In pixels, from the corner of the graph. */
export interface ScreenPoint {
  readonly x: number
  readonly y: number
}

/** A press that moves farther than this, in pixels, is a drag. */
const clickReach = 5

export const isFar = (a: ScreenPoint, b: ScreenPoint): boolean =>
  Math.hypot(a.x - b.x, a.y - b.y) > clickReach

/** How far a pointer may miss a note, in pixels. Below, the same for a finger. */
export const usualSlack = 3
const fingerSlack = 18

export const pointIn = (container: HTMLElement, { clientX, clientY }: MouseEvent): ScreenPoint => {
  const { left, top } = container.getBoundingClientRect()
  return { x: clientX - left, y: clientY - top }
}

/** How many pixels a step of the wheel has, by its `deltaMode`: pixels, lines or pages. */
const wheelUnits = [1, 40, 800]

/** The factor by which a step of the wheel zooms in. */
export const wheelZoom = ({ deltaY, deltaMode }: WheelEvent): number =>
  1.5 ** ((-deltaY * (wheelUnits[deltaMode] ?? 1)) / 120)

export interface TapScene {
  readonly isGlobal: boolean
  readonly hooks: Pick<GraphCanvasHooks, "onOpen" | "onRecenter">
  readonly selection: SceneSelection
  readonly camera: { fitAgain(): void }
  /** The note that a search has named. */
  readonly found: SceneNode | null
  nodeAt(point: ScreenPoint, slack?: number): SceneNode | null
  pinEvent(event: SelectionEvent<SceneNode>): void
  focus(id: string | null): void
}

export class GraphTaps {
  private readonly scene: TapScene
  private lastTap: LastTap<SceneNode> | null = null

  constructor(scene: TapScene) {
    this.scene = scene
  }

  /** Forgets the last tap, after nodes were removed or something other than a click has happened. */
  forget(isThere: (node: SceneNode) => boolean = () => false): void {
    if (this.lastTap && !isThere(this.lastTap.node)) this.lastTap = null
  }

  /** `hit` is null for a click on the background, or beside a note that is too small for a finger. */
  click(hit: SceneNode | null, at: ScreenPoint, event: PointerEvent): void {
    const { scene } = this
    const isFinger = event.pointerType === "touch"
    const node = hit ?? (isFinger ? scene.nodeAt(at, fingerSlack) : null)
    const isWalk = scene.isGlobal && !isNewTabGesture(event)
    // The `dblclick` event that follows does the rest.
    if (isWalk && isDoubleTap(this.lastTap, event.timeStamp, at.x, at.y)) return
    this.lastTap = node && isWalk ? { node, time: event.timeStamp, ...at } : null
    if (node) {
      if (isWalk) {
        const near = scene.selection.state.anchor?.near.has(node) ?? false
        scene.pinEvent({ type: "click", node, near })
      }
      scene.hooks.onOpen(node.id, event)
    } else if (isWalk) scene.pinEvent({ type: "cancel" })
  }

  /** The node that the first click of a double click has hit. That click may have moved the camera. */
  tapped({ x, y }: ScreenPoint, { timeStamp }: MouseEvent): SceneNode | null {
    const { lastTap } = this
    return lastTap && timeStamp - lastTap.time < 1000 && isAtTap(lastTap, x, y)
      ? lastTap.node
      : null
  }

  doubleClick(at: ScreenPoint, event: MouseEvent): void {
    const { scene } = this
    const node = this.tapped(at, event) ?? scene.nodeAt(at)
    if (!node) scene.camera.fitAgain()
    else if (isNewTabGesture(event)) return
    else if (scene.isGlobal) {
      this.lastTap = null
      scene.pinEvent({ type: "double", node })
    } else if (!event.shiftKey) scene.hooks.onRecenter(node.id)
  }

  key(event: KeyboardEvent): void {
    const { scene } = this
    if (event.key !== "Escape" || isComposingKey(event)) return
    const isWalking = scene.isGlobal && scene.selection.node !== null
    if (!isWalking && !scene.found) return
    event.preventDefault()
    if (isWalking) scene.pinEvent({ type: "cancel" })
    else scene.focus(null)
  }
}
