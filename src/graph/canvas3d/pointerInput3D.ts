/** Handles pointer, wheel and keys for the deep graph while nobody flies through it. */
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { isInText } from "#shared/lib/keyOwner.ts"
import {
  GraphTaps,
  isFar,
  pointIn,
  type ScreenPoint,
  type TapScene,
  wheelZoom,
} from "../shared/graphTaps.ts"
import type { SceneNode } from "../shared/sceneGraph.ts"
import type { DeepCamera } from "./deepCamera.ts"

/**
 * For a dragged node the calls come as one `take`, then `drag` for each move, then `letGo`. A node
 * that is removed during its drag gets no `letGo`.
 */
interface PointedScene extends TapScene {
  readonly container: HTMLElement
  readonly canvas: HTMLElement
  readonly camera: DeepCamera
  readonly isFlat: boolean
  readonly isRoaming: boolean
  take(node: SceneNode): void
  drag(node: SceneNode, point: ScreenPoint): void
  letGo(node: SceneNode): void
  freeCamera(): void
  changed(): void
}

interface Press {
  readonly event: PointerEvent
  readonly at: ScreenPoint
  /** Null for a press on the background, which the camera's own controls handle. */
  readonly node: SceneNode | null
  hasMoved: boolean
}

export class PointerInput3D {
  /** The place of the pointer while it is over the graph. */
  pointer: ScreenPoint | null = null
  /** While the space bar is down, every drag shifts the view. */
  isShifting = false
  private press: Press | null = null
  private readonly scene: PointedScene
  private readonly taps: GraphTaps
  private readonly listeners = new AbortController()

  constructor(scene: PointedScene) {
    this.scene = scene
    this.taps = new GraphTaps(scene)
    const { signal } = this.listeners
    const listen = <Type extends keyof HTMLElementEventMap>(
      type: Type,
      handle: (event: HTMLElementEventMap[Type]) => void,
    ) => {
      // While the user roams, these events are left alone. Otherwise `changed` follows each
      // handler, even one that did nothing.
      const run = (event: HTMLElementEventMap[Type]) => {
        if (scene.isRoaming) return
        handle(event)
        scene.changed()
      }
      // These run before the camera's own controls, which listen on the canvas.
      scene.container.addEventListener(type, run, { signal, capture: true, passive: false })
    }
    listen("wheel", event => this.onWheel(event))
    listen("pointerdown", event => this.onDown(event))
    listen("pointermove", event => this.onMove(event))
    listen("pointerup", event => this.onUp(event))
    listen("pointercancel", () => this.drop())
    listen("pointerleave", () => {
      this.pointer = null
    })
    listen("dblclick", event => {
      if (!scene.isFlat) this.taps.doubleClick(pointIn(scene.container, event), event)
    })
    listen("keydown", event => this.taps.key(event))
    scene.container.addEventListener("contextmenu", event => event.preventDefault(), { signal })
    const endSpace = onKeyLayer("last", event => this.onSpace(event, true), { composing: "pass" })
    signal.addEventListener("abort", endSpace)
    // Listens on the window, so that a release counts wherever in the page the focus is by then.
    window.addEventListener("keyup", event => this.onSpace(event, false), { signal })
  }

  /**
   * Null until the pointer has moved far enough, and for a drag that began on the background.
   */
  get dragged(): SceneNode | null {
    return this.press?.hasMoved ? this.press.node : null
  }

  stop(): void {
    this.listeners.abort()
  }

  /** Forgets nodes that have been removed. */
  forget(isThere: (node: SceneNode) => boolean): void {
    // Uses `end` and not `drop`, so that the scene isn't told to let go of a node that is gone.
    if (this.press?.node && !isThere(this.press.node)) this.end()
    this.taps.forget(isThere)
  }

  /** Ends dragging. */
  drop(): void {
    // Read before `end`, which clears the press that this getter depends on.
    const { dragged } = this
    this.end()
    if (dragged) this.scene.letGo(dragged)
  }

  private end(): void {
    this.press = null
    this.scene.freeCamera()
  }

  /**
   * The event is stopped even for a flat graph, so neither the page nor the listeners on the
   * canvas act on it.
   */
  private onWheel(event: WheelEvent): void {
    event.preventDefault()
    event.stopPropagation()
    if (this.scene.isFlat) return
    this.scene.camera.zoomBy(wheelZoom(event), pointIn(this.scene.container, event))
  }

  private onDown(event: PointerEvent): void {
    const { scene, press } = this
    // The event dispatched below comes through this listener again. `isTrusted` is false for it,
    // so it starts no press here and goes on to the canvas.
    if (!event.isTrusted || scene.isFlat) return
    if (press) {
      // Frees the camera first, so that its controls can take the repeated press.
      this.drop()
      // Two fingers move the camera, even if the first one has touched a note.
      if (press.node) scene.canvas.dispatchEvent(new PointerEvent("pointerdown", press.event))
      return
    }
    if (event.button !== 0 || this.isShifting) return
    const at = pointIn(scene.container, event)
    const node = scene.nodeAt(at)
    this.press = { event, at, node, hasMoved: false }
    if (!node) return
    scene.camera.isFree = false
    // Moves and the release keep arriving here, even when the pointer leaves the container.
    scene.container.setPointerCapture(event.pointerId)
  }

  private onMove(event: PointerEvent): void {
    const { scene, press } = this
    const at = pointIn(scene.container, event)
    this.pointer = at
    if (!press) return
    // Once set, `hasMoved` stays set: a drag that returns to its start still doesn't count as a
    // click.
    if (!press.hasMoved && isFar(at, press.at)) {
      press.hasMoved = true
      if (press.node) scene.take(press.node)
    }
    if (press.node && press.hasMoved) scene.drag(press.node, at)
  }

  private onUp(event: PointerEvent): void {
    const { press, scene } = this
    if (event.pointerType === "touch") this.pointer = null
    if (!press) return
    const { node, hasMoved } = press
    // Clears the press first, so that `dragged` is already null when the scene hears of the
    // release.
    this.end()
    if (!hasMoved) this.taps.click(node, pointIn(scene.container, event), event)
    else {
      this.taps.forget()
      if (node) scene.letGo(node)
    }
  }

  private onSpace({ code, target }: KeyboardEvent, isDown: boolean): void {
    const { scene } = this
    if (code !== "Space" || isDown === this.isShifting) return
    // Only pressing is checked. A release has to count even if roaming began or the focus went to
    // a text field meanwhile, or shifting would stay on.
    if (isDown && (scene.isRoaming || isInText(target))) return
    this.isShifting = isDown
    scene.camera.isShifting = isDown
    scene.changed()
  }
}
