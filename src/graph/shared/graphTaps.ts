/** What clicks on a graph do, and the key that takes them back. */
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

/** In pixels of the screen, from the corner of the graph. */
export interface ScreenPoint {
  readonly x: number
  readonly y: number
}

/** A press that moves farther is a drag. */
const clickReach = 5

export const isFar = (a: ScreenPoint, b: ScreenPoint): boolean =>
  Math.hypot(a.x - b.x, a.y - b.y) > clickReach

/** By how many pixels a pointer may miss a note, and by how many a finger that only taps. */
export const usualSlack = 3
const fingerSlack = 18

export const pointIn = (container: HTMLElement, { clientX, clientY }: MouseEvent): ScreenPoint => {
  const { left, top } = container.getBoundingClientRect()
  return { x: clientX - left, y: clientY - top }
}

/** Pixels for each unit of `deltaMode`: pixels, lines and pages. */
const wheelUnits = [1, 40, 800]

/** By how much nearer the wheel takes the user to the graph. */
export const wheelZoom = ({ deltaY, deltaMode }: WheelEvent): number =>
  1.5 ** ((-deltaY * (wheelUnits[deltaMode] ?? 1)) / 120)

export interface TapScene {
  readonly isGlobal: boolean
  readonly hooks: Pick<GraphCanvasHooks, "onOpen" | "onRecenter">
  readonly selection: SceneSelection
  readonly camera: { fitAgain(): void }
  /** Named, after a search. */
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

  /** After notes went, or something else than a click happened. */
  forget(isThere: (node: SceneNode) => boolean = () => false): void {
    if (this.lastTap && !isThere(this.lastTap.node)) this.lastTap = null
  }

  /** Without a node it was on the background, or beside one that a finger can't hit. */
  click(hit: SceneNode | null, at: ScreenPoint, event: PointerEvent): void {
    const { scene } = this
    const isFinger = event.pointerType === "touch"
    const node = hit ?? (isFinger ? scene.nodeAt(at, fingerSlack) : null)
    const isWalk = scene.isGlobal && !isNewTabGesture(event)
    // The event of the double click, which follows, does the rest.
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

  /** What the first half of a double click hit; it may have moved the camera. */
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
