import { clamp } from "#shared/lib/clamp.ts"
import type { ScreenCircle, ScreenView } from "../shared/graphOverlay.ts"
import type { ScreenPoint } from "../shared/graphTaps.ts"
import { mixToward } from "../shared/neighbourMotion.ts"
import { nodeRadius, type SceneNode } from "../shared/sceneGraph.ts"
import { type FlatView, fitView, largestScale, smallestScale } from "../shared/viewHandover.ts"

/** The part of the camera's way that remains after a sixtieth of a second. */
const kept = 0.85
const driftKept = 0.9

const limitScale = (scale: number): number => clamp(scale, smallestScale, largestScale)

/** A point of the graph is drawn at its place times `scale`, plus `pan`. */
export class Camera2D implements ScreenView {
  scale = 1
  panX = 0
  panY = 0
  width = 0
  height = 0
  /** Keeps all notes on the screen, until the user moves the view. */
  autoFit = true
  /** The next fit jumps there instead of gliding. */
  snap = true
  /** The speed at which the view moves on after the user has let go. */
  panVX = 0
  panVY = 0
  private targetScale = 1
  /** The point that stays in place while the scale changes. Without one, that is the middle. */
  private zoomPoint: ScreenPoint | null = null
  private destination: SceneNode | null = null

  toGraph({ x, y }: ScreenPoint): ScreenPoint {
    return { x: (x - this.panX) / this.scale, y: (y - this.panY) / this.scale }
  }

  radiusOf(node: SceneNode): number {
    return nodeRadius(node) * node.size * Math.sqrt(this.scale)
  }

  circleOf(node: SceneNode): ScreenCircle {
    const { scale, panX, panY } = this
    const [x = 0, y = 0] = node.shown
    return { x: x * scale + panX, y: y * scale + panY, r: this.radiusOf(node) }
  }

  isNearby({ shown }: SceneNode): boolean {
    const x = shown[0]! * this.scale + this.panX
    const y = shown[1]! * this.scale + this.panY
    return x > -200 && x < this.width + 200 && y > -40 && y < this.height + 40
  }

  get view(): FlatView {
    const { x, y } = this.toGraph({ x: this.width / 2, y: this.height / 2 })
    return { cx: x, cy: y, scale: this.scale }
  }

  /** Shows this view, from which the next fit glides on. */
  show({ cx, cy, scale }: FlatView): void {
    this.scale = this.targetScale = scale
    this.panX = this.width / 2 - cx * scale
    this.panY = this.height / 2 - cy * scale
    this.snap = false
  }

  resize(width: number, height: number): void {
    this.panX += (width - this.width) / 2
    this.panY += (height - this.height) / 2
    this.width = width
    this.height = height
  }

  /** The user moves the view from now on, so it no longer fits itself. */
  takeOver(): void {
    this.autoFit = false
    this.destination = null
  }

  fitAgain(): void {
    this.autoFit = true
    this.destination = null
    this.halt()
  }

  halt(): void {
    this.panVX = this.panVY = 0
  }

  /** Zooms in at the pointer, but out from the middle of the screen. */
  zoomBy(factor: number, point: ScreenPoint): void {
    this.takeOver()
    this.targetScale = limitScale(this.targetScale * factor)
    this.zoomPoint = this.targetScale < this.scale ? null : point
  }

  /** Follows two fingers without gliding. */
  pinch(factor: number, from: ScreenPoint, to: ScreenPoint): void {
    this.takeOver()
    const { x, y } = this.toGraph(from)
    this.scale = this.targetScale = limitScale(this.scale * factor)
    this.panX = to.x - x * this.scale
    this.panY = to.y - y * this.scale
  }

  flyTo(node: SceneNode, scale: number): void {
    this.autoFit = false
    this.destination = node
    this.targetScale = limitScale(scale)
    this.zoomPoint = null
  }

  /** Stops a flight to a node that has been removed, since it would never arrive. */
  forget(isThere: (node: SceneNode) => boolean): void {
    if (this.destination && !isThere(this.destination)) this.destination = null
  }

  /**
   * Moves the camera on, and returns whether it moved. `places` holds x and y of each note, and
   * `frames` is the time since the last step in sixtieths of a second.
   */
  step(places: ArrayLike<number>, frames: number, isHeld: boolean): boolean {
    if (this.autoFit && places.length > 0) return this.fit(places, frames)
    const drifts = !isHeld && Math.max(Math.abs(this.panVX), Math.abs(this.panVY)) > 0.05
    if (drifts) {
      this.panX += this.panVX * frames
      this.panY += this.panVY * frames
      this.panVX *= driftKept ** frames
      this.panVY *= driftKept ** frames
    }
    const zooms = this.zoom(frames)
    return this.fly(frames, zooms || drifts) || zooms || drifts
  }

  private fit(places: ArrayLike<number>, frames: number): boolean {
    const { width, height, scale, panX, panY, snap } = this
    const fit = fitView(places, width, height)
    const share = snap ? 0 : kept ** frames
    this.targetScale = fit.scale
    this.scale = mixToward(scale, fit.scale, share)
    this.panX = mixToward(panX, width / 2 - fit.cx * this.scale, share)
    this.panY = mixToward(panY, height / 2 - fit.cy * this.scale, share)
    this.snap = false
    const way = Math.max(Math.abs(this.panX - panX), Math.abs(this.panY - panY))
    return !snap && (Math.abs(this.scale - scale) > 0.002 * scale || way > 0.5)
  }

  private zoom(frames: number): boolean {
    const { scale, targetScale, width, height } = this
    if (Math.max(scale / targetScale, targetScale / scale) < 1.01) return false
    const point = this.zoomPoint ?? { x: width / 2, y: height / 2 }
    const { x, y } = this.toGraph(point)
    this.scale = mixToward(scale, targetScale, kept ** frames)
    this.panX = point.x - x * this.scale
    this.panY = point.y - y * this.scale
    return true
  }

  private fly(frames: number, isMoving: boolean): boolean {
    const { destination, width, height, scale } = this
    if (!destination) return false
    const [x = 0, y = 0] = destination.shown
    const [panX, panY] = [width / 2 - x * scale, height / 2 - y * scale]
    if (Math.max(Math.abs(panX - this.panX), Math.abs(panY - this.panY)) > 0.5) {
      this.panX = mixToward(this.panX, panX, kept ** frames)
      this.panY = mixToward(this.panY, panY, kept ** frames)
      return true
    }
    if (!isMoving) this.destination = null
    return false
  }
}
