/** Handles pointer, wheel and keys for the flat graph. */
import {
  GraphTaps,
  isFar,
  pointIn,
  type ScreenPoint,
  type TapScene,
  wheelZoom,
} from "../shared/graphTaps.ts"
import type { SceneNode } from "../shared/sceneGraph.ts"
import type { Camera2D } from "./camera2D.ts"

const middle = (a: ScreenPoint, b: ScreenPoint): ScreenPoint => ({
  x: (a.x + b.x) / 2,
  y: (a.y + b.y) / 2,
})

/**
 * What the input needs from its scene. `drag` gets the node of a press that has moved, and `letGo`
 * ends that drag. `changed` runs after each listened event, even one that its handler ignored.
 */
interface PointedScene extends TapScene {
  readonly container: HTMLElement
  readonly camera: Camera2D
  drag(node: SceneNode, point: ScreenPoint): void
  letGo(node: SceneNode): void
  changed(): void
}

/** If the pointer rests this long before it lets go, the graph doesn't glide on. */
const restMs = 80

interface Press {
  readonly at: ScreenPoint
  /** Null for a press on the background. */
  readonly node: SceneNode | null
  /**
   * Once true, it stays true for this press, so moving back to the start doesn't turn a drag into
   * a click.
   */
  hasMoved: boolean
}

export class PointerInput2D {
  /** The place of the pointer while it is over the graph. */
  pointer: ScreenPoint | null = null
  press: Press | null = null
  private readonly scene: PointedScene
  private readonly listeners = new AbortController()
  /** The fingers on the screen. Two of them zoom. */
  private readonly touches = new Map<number, ScreenPoint>()
  private readonly taps: GraphTaps
  /**
   * Time stamp of the last event that really panned. `onUp` compares it with its own time stamp.
   */
  private movedAt = 0

  constructor(scene: PointedScene) {
    this.scene = scene
    this.taps = new GraphTaps(scene)
    const listen = <Type extends keyof HTMLElementEventMap>(
      type: Type,
      handle: (event: HTMLElementEventMap[Type]) => void,
    ) => {
      const { signal } = this.listeners
      const run = (event: HTMLElementEventMap[Type]) => {
        handle(event)
        scene.changed()
      }
      // `passive: false` lets `preventDefault` work in the wheel handler, so the page doesn't
      // scroll while the graph zooms.
      scene.container.addEventListener(type, run, { signal, passive: false })
    }
    listen("wheel", event => this.onWheel(event))
    listen("pointerdown", event => this.onDown(event))
    listen("pointermove", event => this.onMove(event))
    listen("pointerup", event => this.onUp(event))
    listen("pointercancel", event => this.onCancel(event))
    listen("pointerleave", () => {
      this.pointer = null
    })
    listen("dblclick", event => this.taps.doubleClick(this.pointOf(event), event))
    listen("mousedown", event => {
      // Otherwise the browser would start its own scrolling.
      if (event.button === 1) event.preventDefault()
    })
    listen("keydown", event => this.taps.key(event))
  }

  /**
   * Null until the press has gone far enough, and also for a press on the background.
   */
  get dragged(): SceneNode | null {
    return this.press?.hasMoved ? this.press.node : null
  }

  get isPanning(): boolean {
    return this.press !== null && this.press.node === null
  }

  stop(): void {
    this.listeners.abort()
  }

  /** Forgets nodes that have been removed. */
  forget(isThere: (node: SceneNode) => boolean): void {
    if (this.press?.node && !isThere(this.press.node)) this.press = null
    this.taps.forget(isThere)
  }

  /** Ends dragging. */
  drop(): void {
    // Read before `press` is cleared, because the getter works from `press` and would give null
    // afterwards.
    const { dragged } = this
    this.press = null
    if (dragged) this.scene.letGo(dragged)
  }

  private pointOf(event: MouseEvent): ScreenPoint {
    return pointIn(this.scene.container, event)
  }

  private onWheel(event: WheelEvent): void {
    event.preventDefault()
    this.scene.camera.zoomBy(wheelZoom(event), this.pointOf(event))
  }

  private onDown(event: PointerEvent): void {
    const { scene } = this
    if (event.button > 1) return
    const at = this.pointOf(event)
    // With the pointer captured, moves and the release still arrive here when they happen outside
    // the container.
    scene.container.setPointerCapture(event.pointerId)
    scene.camera.halt()
    if (event.pointerType === "touch") {
      this.touches.set(event.pointerId, at)
      // A second finger ends the press of the first. When one of them is lifted, `press` is still
      // null, so the remaining finger neither pans nor clicks until it is put down again.
      if (this.touches.size > 1) {
        this.drop()
        return
      }
    }
    const node = scene.nodeAt(at)
    // The middle button can press a node but not the background, so panning needs the first
    // button.
    if (node || event.button === 0) this.press = { at, node, hasMoved: false }
  }

  private onMove(event: PointerEvent): void {
    const { scene, press, touches } = this
    const at = this.pointOf(event)
    // Without an earlier place the shift is zero. As `endTouch` clears `pointer`, a new finger
    // doesn't make the graph jump from where the last one was lifted.
    const before = this.pointer ?? at
    this.pointer = at
    if (touches.size > 1) {
      this.pinch(event.pointerId, at)
      return
    }
    if (touches.has(event.pointerId)) touches.set(event.pointerId, at)
    if (!press) return
    press.hasMoved ||= isFar(at, press.at)
    const { camera } = scene
    if (press.node) {
      // A node waits until the press counts as moved, while the background below follows from the
      // first pixel.
      if (press.hasMoved) scene.drag(press.node, at)
      return
    }
    const [dx, dy] = [at.x - before.x, at.y - before.y]
    // An event without a shift leaves `movedAt` as it is, so the rest before the release is
    // measured from the last real movement.
    if (dx === 0 && dy === 0) return
    this.movedAt = event.timeStamp
    camera.takeOver()
    camera.panX += dx
    camera.panY += dy
    // A running mean of the shift per event, which smooths out single jerks. From 0, three moves
    // of 10 pixels give 2, 3.6 and 4.88.
    camera.panVX = 0.8 * camera.panVX + 0.2 * dx
    camera.panVY = 0.8 * camera.panVY + 0.2 * dy
  }

  private pinch(pointerId: number, at: ScreenPoint): void {
    const { touches, scene } = this
    const from = touches.get(pointerId)
    // Each event moves one finger and takes the other as fixed, so when both move, their steps add
    // up over successive calls. With three fingers, the other is the one that came down first.
    const other = [...touches].find(([id]) => id !== pointerId)?.[1]
    if (!from || !other) return
    touches.set(pointerId, at)
    // At least one pixel, so fingers at the same place don't cause a division by zero. A spread
    // that grows from 100 to 150 zooms by 1.5.
    const spread = (point: ScreenPoint) =>
      Math.max(1, Math.hypot(point.x - other.x, point.y - other.y))
    scene.camera.pinch(spread(at) / spread(from), middle(from, other), middle(at, other))
  }

  private onUp(event: PointerEvent): void {
    const { scene, press } = this
    this.endTouch(event)
    this.press = null
    if (!press) return
    const { node, hasMoved } = press
    if (hasMoved) {
      this.taps.forget()
      // A background press that rested too long stops the camera. If the last shift was at 1000
      // and the release at 1100, the 100 ms exceed `restMs`; after 50 ms the camera isn't halted.
      if (node) scene.letGo(node)
      else if (event.timeStamp - this.movedAt > restMs) scene.camera.halt()
      return
    }
    this.taps.click(node, this.pointOf(event), event)
  }

  private onCancel(event: PointerEvent): void {
    this.endTouch(event)
    this.drop()
  }

  /**
   * A lifted finger no longer points at anything, whereas a mouse stays over the graph after its
   * button is released.
   */
  private endTouch({ pointerId, pointerType }: PointerEvent): void {
    this.touches.delete(pointerId)
    if (pointerType === "touch") this.pointer = null
  }
}
