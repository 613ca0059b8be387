/**
 * The camera of the deep graph. The user turns and shifts it, and the graph moves it
 * to a note or to the whole.
 */
import { MOUSE, PerspectiveCamera, Plane, Quaternion, Ray, Vector3 } from "three"
import { OrbitControls } from "three/addons/controls/OrbitControls.js"
import type { ScreenPoint } from "../shared/graphTaps.ts"
import { mixToward } from "../shared/neighbourMotion.ts"
import { farthestPlace } from "../shared/nodePlacement.ts"
import type { SceneNode } from "../shared/sceneGraph.ts"
import type { FlatView } from "../shared/viewHandover.ts"

const fieldOfView = 50
const halfAngle = (fieldOfView / 2) * (Math.PI / 180)
/** The part of the camera's way that remains after a sixtieth of a second. */
const kept = 0.85
/** Leaves some space around the graph. */
const air = 1.08
/** Nearer to its target than this, the camera moves the target on instead of coming closer. */
const nearestTarget = 120
const farthestTarget = 1e6

const isLost = (place: ArrayLike<number>): boolean =>
  Math.max(Math.abs(place[0]!), Math.abs(place[1]!), Math.abs(place[2]!)) > farthestPlace

/** The place where the node is drawn, but without its floating: the camera would follow that for ever. */
const placeOf = ({ place, offset }: SceneNode): Vector3 =>
  new Vector3().fromArray(place).add(new Vector3().fromArray(offset))

const upward = new Vector3(0, 1, 0)
const towardsUser = new Vector3(0, 0, 1)

export class DeepCamera {
  readonly eye = new PerspectiveCamera(fieldOfView, 1, 1, 1e7)
  width = 0
  height = 0
  /** The middle of all notes, and below it the distance of the farthest one. */
  readonly center = new Vector3()
  radius = 100
  /** Keeps all notes on the screen, until the user moves the view. */
  autoFit = true
  /** The next fit jumps there instead of gliding. */
  snap = true
  /** How much distance hides notes, from 0 to 1. A flat graph has no fog. */
  fogIn = 1
  orbiting = false
  /** The camera flies among the notes, and only near ones are shown. */
  isRoaming = false
  private readonly controls: OrbitControls
  private destination: { readonly node: SceneNode; readonly scale: number } | null = null
  /** The factor by which the camera has yet to come nearer. */
  private pendingZoom = 1
  private zoomPoint: ScreenPoint | null = null

  constructor(canvas: HTMLElement, onChange: () => void, onTakeOver: () => void) {
    this.eye.position.set(0, 0, 4000)
    const controls = new OrbitControls(this.eye, canvas)
    this.controls = controls
    controls.enableDamping = true
    controls.dampingFactor = 0.12
    controls.rotateSpeed = 0.6
    controls.screenSpacePanning = true
    controls.maxDistance = farthestTarget
    controls.mouseButtons = { LEFT: MOUSE.ROTATE, MIDDLE: MOUSE.PAN, RIGHT: MOUSE.PAN }
    controls.addEventListener("start", () => {
      this.orbiting = true
      this.takeOver()
      onTakeOver()
    })
    controls.addEventListener("end", () => {
      this.orbiting = false
      onChange()
    })
    controls.addEventListener("change", onChange)
  }

  // Measures

  /** How many pixels one unit takes at a distance of one unit. */
  get focal(): number {
    return this.height / 2 / Math.tan(halfAngle)
  }

  get target(): Vector3 {
    return this.controls.target
  }

  get distance(): number {
    return Math.max(1, this.eye.position.distanceTo(this.target))
  }

  get scale(): number {
    return this.focal / this.distance
  }

  /** The direction from the target to the camera. */
  private get direction(): Vector3 {
    const way = this.eye.position.clone().sub(this.target)
    return way.lengthSq() > 0 ? way.normalize() : towardsUser.clone()
  }

  /** The distances at which notes begin to fade, and at which they are gone. */
  get fog(): readonly [near: number, far: number] {
    const { distance, radius, fogIn, isRoaming } = this
    if (isRoaming) return [0.08 * radius, 0.9 * radius]
    const behind = distance + 2 * radius
    const near = Math.max(1, distance - 0.2 * radius)
    const far = distance + 1.6 * radius
    return [mixToward(near, behind, fogIn), mixToward(far, behind + 1, fogIn)]
  }

  resize(width: number, height: number): void {
    this.width = width
    this.height = height
    this.eye.aspect = width / height
  }

  /** Measures `center` and `radius`. Runs in every frame in which notes move, so it makes no new objects. */
  measure(nodes: readonly SceneNode[]): void {
    let [x, y, z, count] = [0, 0, 0, 0]
    for (const { place } of nodes) {
      if (isLost(place)) continue
      x += place[0]!
      y += place[1]!
      z += place[2]!
      count++
    }
    if (count === 0) return
    x /= count
    y /= count
    z /= count
    let farthest = 0
    for (const { place } of nodes) {
      if (isLost(place)) continue
      const [dx, dy, dz] = [place[0]! - x, place[1]! - y, place[2]! - z]
      farthest = Math.max(farthest, dx * dx + dy * dy + dz * dz)
    }
    this.center.set(x, y, z)
    this.radius = Math.max(100, Math.sqrt(farthest))
  }

  // Who moves it

  /** Whether the user can turn and shift the camera. */
  set isFree(isFree: boolean) {
    this.controls.enabled = isFree
    if (!isFree) this.orbiting = false
  }

  /** While the space bar is down, the first button shifts the view, as the other buttons always do. */
  set isShifting(isShifting: boolean) {
    this.controls.mouseButtons.LEFT = isShifting ? MOUSE.PAN : MOUSE.ROTATE
  }

  /** The user moves the view from now on, so it no longer fits itself. */
  takeOver(): void {
    this.autoFit = false
    this.destination = null
  }

  fitAgain(): void {
    this.autoFit = true
    this.destination = null
    this.pendingZoom = 1
  }

  flyTo(node: SceneNode, scale: number): void {
    this.autoFit = false
    this.destination = { node, scale }
    this.pendingZoom = 1
  }

  forget(isThere: (node: SceneNode) => boolean): void {
    if (this.destination && !isThere(this.destination.node)) this.destination = null
  }

  /** Zooms in at the pointer, but out from the middle of the screen. */
  zoomBy(factor: number, point: ScreenPoint): void {
    this.takeOver()
    this.pendingZoom *= factor
    this.zoomPoint = factor > 1 ? point : null
  }

  // Steps

  /** Moves the camera on, and returns whether it moved. `frames` is the time in sixtieths of a second. */
  step(frames: number): boolean {
    const zooms = this.zoom(frames)
    const goes = this.approach(frames)
    const turns = this.controls.update()
    return zooms || goes || turns
  }

  private zoom(frames: number): boolean {
    if (Math.abs(Math.log(this.pendingZoom)) < 0.005) return false
    const part = this.pendingZoom ** (1 - kept ** frames)
    this.pendingZoom /= part
    const { distance, direction, eye } = this
    const way = distance - Math.min(farthestTarget, distance / part)
    const ahead = direction.negate()
    const along = this.zoomPoint ? this.towards(this.zoomPoint) : ahead.clone()
    eye.position.addScaledVector(along, way / along.dot(ahead))
    this.target.copy(eye.position).addScaledVector(ahead, Math.max(nearestTarget, distance - way))
    return true
  }

  /** Moves towards the whole graph or a note. */
  private approach(frames: number): boolean {
    const { destination, target, distance, direction, radius } = this
    if (!this.autoFit && !destination) return false
    const narrow = Math.min(halfAngle, Math.atan(Math.tan(halfAngle) * this.eye.aspect))
    const goal = this.autoFit ? this.center : placeOf(destination!.node)
    const wanted = this.autoFit
      ? (radius * air) / Math.sin(narrow)
      : this.focal / destination!.scale
    const share = this.snap ? 0 : kept ** frames
    this.snap = false
    const before = target.clone()
    target.lerp(goal, 1 - share)
    const next = mixToward(distance, wanted, share)
    this.eye.position.copy(target).addScaledVector(direction, next)
    const isMoving = Math.max(target.distanceTo(before), Math.abs(next - distance)) > radius * 1e-4
    if (!isMoving) this.destination = null
    return isMoving
  }

  /** Turns the camera around its target. */
  turn(angle: number): void {
    const { eye, target } = this
    eye.position.sub(target).applyAxisAngle(upward, angle).add(target)
  }

  /** Updates everything that a frame is drawn with. Call it after the last change of the camera. */
  settle(): void {
    const { eye, distance } = this
    // A near plane close to the camera would cost precision for the distant notes.
    eye.near = Math.max(1, distance / 1000)
    eye.updateProjectionMatrix()
    eye.updateMatrixWorld()
  }

  // Places

  private towards({ x, y }: ScreenPoint): Vector3 {
    this.settle()
    return new Vector3((2 * x) / this.width - 1, 1 - (2 * y) / this.height, 0.5)
      .unproject(this.eye)
      .sub(this.eye.position)
      .normalize()
  }

  /** Returns a function that finds the place below a point of the screen, at the same depth as this place. */
  dragPlane([x, y, z]: Iterable<number>): (point: ScreenPoint) => readonly number[] | null {
    const normal = this.eye.getWorldDirection(new Vector3())
    const plane = new Plane().setFromNormalAndCoplanarPoint(normal, new Vector3(x, y, z))
    return point => {
      const ray = new Ray(this.eye.position.clone(), this.towards(point))
      return ray.intersectPlane(plane, new Vector3())?.toArray() ?? null
    }
  }

  lookFrom(position: readonly number[], target: readonly number[]): void {
    this.eye.position.fromArray(position)
    this.target.fromArray(target)
    this.eye.lookAt(this.target)
  }

  // Flat graphs, in which y points downward

  get flatView(): FlatView {
    return { cx: this.target.x, cy: -this.target.y, scale: this.scale }
  }

  /** Takes over the view of a flat graph, from which the next fit glides on. */
  show({ cx, cy, scale }: FlatView): void {
    this.lookFrom([cx, -cy, this.focal / scale], [cx, -cy, 0])
    this.snap = false
    this.fogIn = 0
  }

  /** Returns a function that moves the camera a part of the way to the view of a flat graph. */
  wayTo({ cx, cy, scale }: FlatView): (share: number) => void {
    const { eye, target, distance, direction, fogIn } = this
    const [from, to] = [target.clone(), new Vector3(cx, -cy, 0)]
    const turn = new Quaternion().setFromUnitVectors(direction, towardsUser)
    const nearing = this.focal / scale / distance
    return share => {
      target.lerpVectors(from, to, share)
      const aside = direction.clone().applyQuaternion(new Quaternion().slerp(turn, share))
      eye.position.copy(target).addScaledVector(aside, distance * nearing ** share)
      eye.lookAt(target)
      this.fogIn = fogIn * (1 - share)
    }
  }

  stop(): void {
    this.controls.dispose()
  }
}
