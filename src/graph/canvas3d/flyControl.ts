/** Flies the camera of the deep graph by keys, wheel and pointer. */
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { isForPage } from "#shared/lib/keyOwner.ts"
import { prefersReducedMotion } from "#shared/lib/platform.ts"
import { GraphTaps, pointIn, type ScreenPoint, type TapScene } from "../shared/graphTaps.ts"
import { nodeRadius, type SceneNode } from "../shared/sceneGraph.ts"
import { focusSize } from "../shared/sceneSelection.ts"
import {
  anglesOf,
  atRest,
  between,
  densityNeighbours,
  densitySpeed,
  type FlyState,
  flightAt,
  flightDuration,
  flyIntent,
  flyKeys,
  flyStep,
  forwardOf,
  kthNearestDistance,
  lengthOf,
  lookBy,
  type PlannedFlight,
  planFlight,
  type Vector3,
  wheelThrust,
} from "./flyModel.ts"

/** Locked, the mouse turns the view; free, one drags to look around. */
export type FlyMode = "off" | "free" | "locked"

export interface FlyHooks {
  readonly onFly: (mode: FlyMode) => void
  /** The flight ended by itself, not because `setFlying` said so. */
  readonly onFlyEnd: () => void
}

export interface CameraView {
  readonly position: Vector3
  /** What the camera looks at and would orbit around. */
  readonly target: Vector3
}

/** What a flight needs of the graph. */
export interface FlyScene extends TapScene {
  readonly container: HTMLElement
  /** The graph's own canvas, which holds the pointer. */
  readonly canvas: HTMLElement
  readonly hooks: TapScene["hooks"] & FlyHooks
  readonly nodes: readonly SceneNode[]
  /** The middle of all notes and how far they reach. */
  readonly center: Vector3
  readonly radius: number
  /** The pixels that one unit takes at a distance of one unit. */
  readonly focal: number
  /** The camera, upright. */
  view: CameraView
  /**
   * Before the first step the graph lets go of the camera and of a note that is being dragged, and
   * after the last one it takes the camera back as it is.
   */
  setRoaming(isRoaming: boolean): void
  /** The foremost node there, or up to `slack` pixels beside it. */
  nodeAt(point: ScreenPoint, slack?: number): SceneNode | null
  /** Asks for a frame. */
  changed(): void
}

/** In pixels. */
const dragReach = 4
const aimSlack = 8
/** How large a note is when a flight ends before it. */
const arrivalRadius = 28

const measureEvery = 11
/** Farther out than this share of the radius, a flight begins by going in. */
const outside = 0.6
const entrySeconds = 1.5

export class FlyControl {
  /** The note in the crosshair of a locked pointer. */
  aim: SceneNode | null = null
  isLocked = false
  private readonly scene: FlyScene
  private readonly listeners = new AbortController()
  private readonly endKeys: () => void
  private flyWant = false
  private roam: FlyState | null = null
  private flight: { readonly plan: PlannedFlight; readonly start: number } | null = null
  private readonly held = new Set<string>()
  private speed = 1
  private densityTick = 0
  private densityPoints = new Float64Array()
  private roamTime = 0
  private pointer: ScreenPoint | null = null
  private roamPress: (ScreenPoint & { readonly hasMoved: boolean }) | null = null
  private readonly taps: GraphTaps

  constructor(scene: FlyScene) {
    this.scene = scene
    this.taps = new GraphTaps(scene)
    const { signal } = this.listeners
    const { container } = scene
    this.endKeys = onKeyLayer("first", event => this.onFlyKey(event))
    window.addEventListener("keyup", event => this.onKeyUp(event), { signal, capture: true })
    window.addEventListener("blur", () => this.releaseKeys(), { signal })
    document.addEventListener("pointerlockchange", () => this.onLockChange(), { signal })

    const listen = <Type extends keyof HTMLElementEventMap>(
      type: Type,
      handle: (event: HTMLElementEventMap[Type], state: FlyState) => void,
    ) =>
      container.addEventListener(
        type,
        event => {
          if (!this.roam) return
          handle(event, this.roam)
          scene.changed()
        },
        { signal, capture: true, passive: false },
      )
    listen("wheel", (event, state) => {
      event.preventDefault()
      event.stopPropagation()
      this.steer(wheelThrust(state, event, this.speed))
    })
    listen("pointerdown", event => this.onDown(event))
    listen("pointermove", (event, state) => this.onMove(event, state))
    listen("pointerup", event => this.roamUp(event))
    listen("pointercancel", () => {
      this.roamPress = null
    })
    listen("pointerleave", () => {
      this.pointer = null
    })
    listen("dblclick", (event, state) => this.onDoubleClick(event, state))
  }

  /** The pointer and the camera are the flight's, not the graph's. */
  get isRoaming(): boolean {
    return this.roam !== null
  }

  /** Asked for, but the graph hasn't begun it yet. */
  get isWaiting(): boolean {
    return this.flyWant && !this.roam
  }

  stop(): void {
    this.endKeys()
    this.listeners.abort()
    this.freePointer()
  }

  /** After notes went. */
  forget(isThere: (node: SceneNode) => boolean): void {
    if (this.aim && !isThere(this.aim)) this.aim = null
    this.taps.forget(isThere)
  }

  // The flight

  setFlying(isOn: boolean): void {
    if (isOn === this.flyWant) return
    if (!isOn) {
      this.endRoam()
      return
    }
    this.flyWant = true
    void this.grab()
    this.scene.changed()
  }

  /** Once the graph is there and lies still. */
  beginRoam(now: number): void {
    const { scene } = this
    scene.setRoaming(true)
    const { position, target } = scene.view
    const way = between(position, target)
    this.roam = { position, velocity: [0, 0, 0], turn: [0, 0], ...anglesOf(way) }
    this.roamTime = now
    this.densityTick = 0
    this.speed = this.measureSpeed(position)
    if (lengthOf(between(position, scene.center)) > outside * scene.radius) {
      this.flyTo(scene.center, 1, entrySeconds, now)
    }
    this.tellMode()
  }

  /** Once a frame. Answers whether anything moves. */
  roamStep(now: number): boolean {
    if (!this.roam) return false
    const seconds = (now - this.roamTime) / 1000
    this.roamTime = now
    if (this.flight) {
      const { state, done } = flightAt(this.flight.plan, (now - this.flight.start) / 1000)
      this.roam = state
      if (done) this.flight = null
    } else {
      if (this.densityTick === 0) {
        this.densityTick = measureEvery
        this.speed = this.measureSpeed(this.roam.position)
      }
      this.densityTick -= 1
      this.roam = flyStep(this.roam, flyIntent(this.held), seconds, this.speed)
    }
    this.placeCamera(this.roam)
    return this.flight !== null || this.held.size > 0 || !atRest(this.roam)
  }

  /** `isOwn`: nobody outside has asked for it. */
  endRoam(isOwn = false): void {
    const { scene, roam } = this
    const wasOn = this.flyWant || roam !== null
    this.flyWant = false
    this.freePointer()
    this.held.clear()
    this.roam = this.flight = this.aim = this.roamPress = this.pointer = null
    this.taps.forget()
    if (roam) {
      this.placeCamera(roam)
      scene.setRoaming(false)
    }
    if (!wasOn) return
    scene.hooks.onFly("off")
    if (isOwn) scene.hooks.onFlyEnd()
    scene.changed()
  }

  private placeCamera({ position, yaw, pitch }: FlyState): void {
    const { focal } = this.scene
    const [x, y, z] = forwardOf(yaw, pitch)
    // At this distance one unit takes one pixel, so notes are as large as their links make them.
    const target = [
      position[0] + x * focal,
      position[1] + y * focal,
      position[2] + z * focal,
    ] as const
    this.scene.view = { position, target }
  }

  private measureSpeed(position: Vector3): number {
    const { nodes, radius } = this.scene
    if (this.densityPoints.length < 3 * nodes.length)
      this.densityPoints = new Float64Array(6 * nodes.length)
    nodes.forEach(({ shown }, index) => {
      this.densityPoints.set(shown, 3 * index)
    })
    const distance = kthNearestDistance(
      this.densityPoints,
      nodes.length,
      position,
      densityNeighbours,
    )
    return densitySpeed(radius, nodes.length, distance)
  }

  /** The user takes over from a planned flight. */
  private steer(state: FlyState): void {
    this.flight = null
    this.roam = state
  }

  private flyTo(target: Vector3, standOff: number, seconds: number, start: number): void {
    if (!this.roam) return
    const duration = prefersReducedMotion() ? 0 : seconds
    this.flight = { plan: planFlight(this.roam, target, standOff, duration), start }
  }

  private flyToNode(node: SceneNode, { position }: FlyState): void {
    const [x = 0, y = 0, z = 0] = node.shown
    const distance = lengthOf(between(position, [x, y, z]))
    const standOff = (nodeRadius(node) * focusSize * this.scene.focal) / arrivalRadius
    const seconds = flightDuration(distance, this.speed)
    this.flyTo([x, y, z], Math.max(1, standOff), seconds, performance.now())
  }

  // Keys

  private onFlyKey(event: KeyboardEvent): void {
    if (!this.flyWant || event.metaKey || event.ctrlKey || !isForPage(event.target)) return
    if (event.key === "Escape") {
      event.preventDefault()
      event.stopPropagation()
      this.endRoam(true)
      return
    }
    if (!flyKeys.has(event.code)) return
    event.preventDefault()
    if (!this.roam) return
    if (!event.code.startsWith("Alt")) this.flight = null
    this.held.add(event.code)
    this.scene.changed()
  }

  private onKeyUp({ code, key }: KeyboardEvent): void {
    // Keys let go while the Mac's command key is down are never told.
    if (key === "Meta") this.releaseKeys()
    else if (this.held.delete(code)) this.scene.changed()
  }

  private releaseKeys(): void {
    if (this.held.size === 0) return
    this.held.clear()
    this.scene.changed()
  }

  // The pointer

  private async grab(): Promise<void> {
    const { canvas } = this.scene
    if (document.pointerLockElement === canvas) return
    try {
      await canvas.requestPointerLock()
    } catch {
      // Refused or, on phones, unknown: then one drags to look around.
    }
  }

  private freePointer(): void {
    if (document.pointerLockElement === this.scene.canvas) document.exitPointerLock()
  }

  private onLockChange(): void {
    const isLocked = document.pointerLockElement === this.scene.canvas
    if (isLocked === this.isLocked) return
    this.isLocked = isLocked
    this.pointer = null
    // Granted when the flight was over already.
    if (!this.flyWant) this.freePointer()
    if (this.roam) this.tellMode()
    this.scene.changed()
  }

  private tellMode(): void {
    this.scene.hooks.onFly(this.isLocked ? "locked" : "free")
  }

  /**
   * Once a frame, after the nodes have been drawn. Answers the note under a free pointer; a locked
   * one has its `aim`.
   */
  hover(): SceneNode | null {
    const { container } = this.scene
    const middle = { x: container.clientWidth / 2, y: container.clientHeight / 2 }
    this.aim = this.isLocked ? this.scene.nodeAt(middle, aimSlack) : null
    const isOver = this.pointer && !this.isLocked && !this.roamPress?.hasMoved
    return isOver ? this.scene.nodeAt(this.pointer!) : null
  }

  private pointed(at: ScreenPoint): SceneNode | null {
    return this.isLocked ? this.aim : this.scene.nodeAt(at)
  }

  private onDown(event: PointerEvent): void {
    if (event.button !== 0 || !event.isPrimary) return
    const at = pointIn(this.scene.container, event)
    this.pointer = at
    this.roamPress = { ...at, hasMoved: false }
    // Fails while the pointer is locked, which keeps it here anyway.
    if (!document.pointerLockElement) this.scene.container.setPointerCapture(event.pointerId)
  }

  private onMove(event: PointerEvent, state: FlyState): void {
    if (this.isLocked) {
      const { movementX, movementY } = event
      // Some browsers tell of a move as soon as the pointer is locked.
      if (movementX || movementY) this.steer(lookBy(state, movementX, movementY))
      return
    }
    if (!event.isPrimary) return
    const at = pointIn(this.scene.container, event)
    const { pointer: before, roamPress } = this
    this.pointer = at
    if (!roamPress) return
    const hasMoved =
      roamPress.hasMoved || Math.hypot(at.x - roamPress.x, at.y - roamPress.y) > dragReach
    this.roamPress = { ...roamPress, hasMoved }
    // One drags the notes, not the eye.
    if (hasMoved && before) this.steer(lookBy(state, before.x - at.x, before.y - at.y))
  }

  private roamUp(event: PointerEvent): void {
    const { roamPress } = this
    if (!event.isPrimary) return
    const at = pointIn(this.scene.container, event)
    this.roamPress = null
    if (event.pointerType === "touch") this.pointer = null
    if (!roamPress || roamPress.hasMoved || event.button !== 0) return
    const node = this.pointed(at)
    this.taps.click(node, at, event)
    if (!node && !this.isLocked) void this.grab()
  }

  private onDoubleClick(event: MouseEvent, state: FlyState): void {
    const at = pointIn(this.scene.container, event)
    const node = this.taps.tapped(at, event) ?? this.pointed(at)
    this.taps.forget()
    if (node) this.flyToNode(node, state)
  }
}
