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

/** "locked": the pointer is captured, and the mouse turns the view. "free": the user drags to look around. */
export type FlyMode = "off" | "free" | "locked"

export interface FlyHooks {
  readonly onFly: (mode: FlyMode) => void
  /** Called when the flight ends by itself, and not by `setFlying`. */
  readonly onFlyEnd: () => void
}

export interface CameraView {
  readonly position: Vector3
  /** The point that the camera looks at and turns around. */
  readonly target: Vector3
}

/** What a flight needs from the graph. */
export interface FlyScene extends TapScene {
  readonly container: HTMLElement
  /** The graph's canvas, which captures the pointer. */
  readonly canvas: HTMLElement
  readonly hooks: TapScene["hooks"] & FlyHooks
  readonly nodes: readonly SceneNode[]
  /** The middle of all notes, and below it the distance of the farthest one. */
  readonly center: Vector3
  readonly radius: number
  /** How many pixels one unit takes at a distance of one unit. */
  readonly focal: number
  /** The position of the camera, without any roll. */
  view: CameraView
  /**
   * Before a flight, the graph lets go of the camera and of a dragged note. After it, the graph takes
   * the camera back where it is.
   */
  setRoaming(isRoaming: boolean): void
  /** The foremost note at the point, or up to `slack` pixels beside it. */
  nodeAt(point: ScreenPoint, slack?: number): SceneNode | null
  /** Asks for a new frame. */
  changed(): void
}

/** A press that moves farther than this, in pixels, is a drag. */
const dragReach = 4
const aimSlack = 8
/** The radius of a note on the screen when a flight to it ends, in pixels. */
const arrivalRadius = 28

const measureEvery = 11
/** If the camera is farther out than this share of the radius, a flight begins by going in. */
const outside = 0.6
const entrySeconds = 1.5

export class FlyControl {
  /** The note in the crosshair while the pointer is captured. */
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

  /** Whether the flight controls pointer and camera, instead of the graph. */
  get isRoaming(): boolean {
    return this.roam !== null
  }

  /** Whether a flight was asked for that the graph hasn't begun yet. */
  get isWaiting(): boolean {
    return this.flyWant && !this.roam
  }

  stop(): void {
    this.endKeys()
    this.listeners.abort()
    this.freePointer()
  }

  /** Forgets nodes that have been removed. */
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

  /** Begins the flight, once the graph has loaded and its notes rest. */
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

  /** Called for every frame. Returns whether anything moves. */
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

  /** `isOwn` means that the flight ends by itself, so that `onFlyEnd` is called. */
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
    // At this distance one unit takes one pixel, and notes have their normal size.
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

  /** Ends a planned flight, since the user steers now. */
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
    // While a Mac's command key is down, browsers don't report when other keys are released.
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
      // The browser refuses, or it is a phone. Then the user drags to look around.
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
    // The pointer was captured after the flight had ended.
    if (!this.flyWant) this.freePointer()
    if (this.roam) this.tellMode()
    this.scene.changed()
  }

  private tellMode(): void {
    this.scene.hooks.onFly(this.isLocked ? "locked" : "free")
  }

  /**
   * Called for every frame, after the notes were drawn. Returns the note under a free pointer. A
   * captured pointer has `aim` instead.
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
    // The call would throw while the pointer is locked, and a locked pointer can't leave the graph anyway.
    if (!document.pointerLockElement) this.scene.container.setPointerCapture(event.pointerId)
  }

  private onMove(event: PointerEvent, state: FlyState): void {
    if (this.isLocked) {
      const { movementX, movementY } = event
      // Some browsers report a move of zero as soon as the pointer is captured.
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
    // Dragging moves the notes with the pointer, so the camera turns the other way.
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
