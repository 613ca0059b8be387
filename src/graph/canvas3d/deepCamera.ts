/** The eye before the deep graph. The hand turns and shifts it; the graph brings it to what is asked for. */
import { MOUSE, PerspectiveCamera, Plane, Quaternion, Ray, Vector3 } from "three"
import { OrbitControls } from "three/addons/controls/OrbitControls.js"
import { mixToward } from "../shared/graphFocus.ts"
import type { ScreenPoint } from "../shared/graphTaps.ts"
import { farthestPlace } from "../shared/nodePlacement.ts"
import type { SceneNode } from "../shared/sceneGraph.ts"
import type { FlatView } from "../shared/viewHandover.ts"

const fieldOfView = 50
const halfAngle = (fieldOfView / 2) * (Math.PI / 180)
/** What remains after a sixtieth of a second of the way to where the eye goes. */
const kept = 0.85
/** Some air around the whole. */
const air = 1.08
/** Nearer than that the eye doesn't come closer, but moves on. */
const nearestTarget = 120
const farthestTarget = 1e6

const isLost = (place: ArrayLike<number>): boolean =>
  Math.max(Math.abs(place[0]!), Math.abs(place[1]!), Math.abs(place[2]!)) > farthestPlace

/** Where it is drawn, but for its floating, which the eye would follow without end. */
const placeOf = ({ place, offset }: SceneNode): Vector3 =>
  new Vector3().fromArray(place).add(new Vector3().fromArray(offset))

const upward = new Vector3(0, 1, 0)
const towardsUser = new Vector3(0, 0, 1)

export class DeepCamera {
  readonly eye = new PerspectiveCamera(fieldOfView, 1, 1, 1e7)
  width = 0
  height = 0
  /** The middle of the notes and how far they reach. */
  readonly center = new Vector3()
  radius = 100
  /** Keeps all notes on the screen, until the user looks elsewhere. */
  autoFit = true
  /** The next fit is there at once. */
  snap = true
  /** From 0 to 1: how much the distance takes from sight. A flat graph has none of it. */
  fogIn = 1
  orbiting = false
  /** One is among the notes, of which only the nearer ones show. */
  isRoaming = false
  private readonly controls: OrbitControls
  private destination: { readonly node: SceneNode; readonly scale: number } | null = null
  /** By how much the eye is still to come nearer. */
  private zoomLeft = 1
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

  /** The pixels that one unit takes at a distance of one unit. */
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

  /** From what it looks at to the eye. */
  private get direction(): Vector3 {
    const way = this.eye.position.clone().sub(this.target)
    return way.lengthSq() > 0 ? way.normalize() : towardsUser.clone()
  }

  /** Where notes begin to fade into the distance, and where they are gone. */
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

  /** Runs in every frame in which notes move, so it makes no objects. */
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

  /** The hand turns and shifts the eye while this is on. */
  set isFree(isFree: boolean) {
    this.controls.enabled = isFree
    if (!isFree) this.orbiting = false
  }

  /** With the space bar the first button shifts the picture, as the others do. */
  set isShifting(isShifting: boolean) {
    this.controls.mouseButtons.LEFT = isShifting ? MOUSE.PAN : MOUSE.ROTATE
  }

  /** From now on the user looks around. */
  takeOver(): void {
    this.autoFit = false
    this.destination = null
  }

  fitAgain(): void {
    this.autoFit = true
    this.destination = null
    this.zoomLeft = 1
  }

  flyTo(node: SceneNode, scale: number): void {
    this.autoFit = false
    this.destination = { node, scale }
    this.zoomLeft = 1
  }

  forget(isThere: (node: SceneNode) => boolean): void {
    if (this.destination && !isThere(this.destination.node)) this.destination = null
  }

  /** Goes nearer to what is under the pointer, but back to the whole. */
  zoomBy(factor: number, point: ScreenPoint): void {
    this.takeOver()
    this.zoomLeft *= factor
    this.zoomPoint = factor > 1 ? point : null
  }

  // Steps

  /** `frames` is the time since the last step in sixtieths of a second. Answers whether it moved. */
  step(frames: number): boolean {
    const zooms = this.zoom(frames)
    const goes = this.approach(frames)
    const turns = this.controls.update()
    return zooms || goes || turns
  }

  private zoom(frames: number): boolean {
    if (Math.abs(Math.log(this.zoomLeft)) < 0.005) return false
    const part = this.zoomLeft ** (1 - kept ** frames)
    this.zoomLeft /= part
    const { distance, direction, eye } = this
    const way = distance - Math.min(farthestTarget, distance / part)
    const ahead = direction.negate()
    const along = this.zoomPoint ? this.towards(this.zoomPoint) : ahead.clone()
    eye.position.addScaledVector(along, way / along.dot(ahead))
    this.target.copy(eye.position).addScaledVector(ahead, Math.max(nearestTarget, distance - way))
    return true
  }

  /** To the whole graph or to one note. */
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

  /** Around what it looks at. */
  turn(angle: number): void {
    const { eye, target } = this
    eye.position.sub(target).applyAxisAngle(upward, angle).add(target)
  }

  /** What all of a frame is drawn by. */
  settle(): void {
    const { eye, distance } = this
    // Far away, nearness would only cost the graphics card its precision.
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

  /** Answers what lies under a point of the screen, as deep as the place. */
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

  // Flat graphs, whose y points downward

  get flatView(): FlatView {
    return { cx: this.target.x, cy: -this.target.y, scale: this.scale }
  }

  /** As a flat graph was seen. The next fit starts from there instead of jumping. */
  show({ cx, cy, scale }: FlatView): void {
    this.lookFrom([cx, -cy, this.focal / scale], [cx, -cy, 0])
    this.snap = false
    this.fogIn = 0
  }

  /** Answers what puts the eye at a share of the way to where a flat graph is seen from. */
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
