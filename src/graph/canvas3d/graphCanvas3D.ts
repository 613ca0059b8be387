/** The graph of all notes in space. */
import { translate } from "#model/i18n/translate.ts"
import { defaultForceParams } from "../layout/layoutMessages.ts"
import { type FrameTime, GraphScene } from "../shared/graphScene.ts"
import { type ScreenPoint, usualSlack } from "../shared/graphTaps.ts"
import { packPlaces } from "../shared/layoutClient.ts"
import { swingAngle } from "../shared/morph.ts"
import { wobbleReach } from "../shared/neighbourMotion.ts"
import { hasOutliers, liftTo3D, placeNewNodes3D } from "../shared/nodePlacement.ts"
import {
  loadGraphPositions,
  type SavedPoint,
  saveGraphPositions,
  squareLaw,
} from "../shared/savedPositions.ts"
import { isPlaced, type PlaceNew, type PlaceOf, type SceneNode } from "../shared/sceneGraph.ts"
import type { GraphCanvasHooks } from "../shared/useGraphCanvas.tsx"
import {
  type FlatLayout,
  fitView,
  type GraphHandoff,
  type HandoffSlot,
} from "../shared/viewHandover.ts"
import { DeepCamera } from "./deepCamera.ts"
import { Flattening, Glide, Swing } from "./deepMotion.ts"
import { DeepPainter } from "./deepPainter.ts"
import { type CameraView, FlyControl, type FlyHooks, type FlyScene } from "./flyControl.ts"
import { PointerInput3D } from "./pointerInput3D.ts"

/**
 * The largest radius of a note during a flight, in pixels. Otherwise a note would fill
 * the screen as one flies past.
 */
const largestInFlight = 60

/** With more notes than this, their growth is laid out less precisely. */
const manyNotes = 10_000
/**
 * Sent to the layout once during growth, as soon as the limit is reached; `finish` puts the
 * default back.
 */
const coarseTheta = 1.2

interface DeepHooks extends GraphCanvasHooks, FlyHooks {
  /** Called when the graph looks like the flat one, which can now replace it. */
  readonly onFlattened: (layout: FlatLayout) => void
  /** Called when a flight has left the notes behind, and when it is among them again. */
  readonly onDeserted: (isDeserted: boolean) => void
}

interface GraphCanvas3DOptions {
  readonly container: HTMLElement
  readonly overlay: HTMLCanvasElement
  readonly hooks: DeepHooks
  readonly slot?: HandoffSlot | undefined
}

/**
 * Only neighbours that already have a place can attract a new note, so the others are filtered out
 * first. Coordinates turn from arrays into objects for the placement and back again, with 0 for a
 * missing one.
 */
const placeDeep: PlaceNew = (nodes, radius) => {
  const neighbours = nodes.map(({ near }) =>
    [...near].filter(isPlaced).map(({ place: [x = 0, y = 0, z = 0] }) => ({ x, y, z })),
  )
  return placeNewNodes3D(neighbours, radius).map(({ x, y, z }) => [x, y, z])
}

/**
 * Joins the layout's answers, the camera, the pointer and flying into one picture per frame.
 * Glide, morph and flattening all write the places of notes, so a new answer goes to just one of
 * them, and starting one stops or replaces the others. Who steers the camera follows from `flat`
 * and from whether the user is roaming.
 */
export class GraphCanvas3D extends GraphScene implements FlyScene {
  /**
   * `declare` only narrows the type. A real field here could overwrite the inherited one after
   * `super` has run.
   */
  declare readonly hooks: DeepHooks
  readonly camera: DeepCamera
  protected readonly painter: DeepPainter
  protected readonly input: PointerInput3D
  private readonly fly: FlyControl
  private readonly glide = new Glide()
  private swing: Swing | null = null
  /**
   * Set from the start of flattening until the graph gets deep again or its growth is played.
   */
  private flat: Flattening | null = null
  /**
   * Maps a point of the screen to a place in space for the note being dragged; set anew by `take`.
   */
  private onPlane: ((point: ScreenPoint) => readonly number[] | null) | null = null
  /**
   * The time of the last painted frame, from which the next glide starts.
   */
  private lastDrawn = 0
  private isCoarse = false
  private isDeserted = false

  /** Throws if the browser has no WebGL. */
  constructor({ container, overlay, hooks, slot }: GraphCanvas3DOptions) {
    // Built before `super`, so that a failure here leaves nothing of the base class to clean up.
    // `this` does not exist yet, so the callback uses the `hooks` parameter.
    const painter = new DeepPainter(container, overlay, () =>
      hooks.onError(translate("sigmaCanvas.graphicsAccelerationIsUnavailableReopenThisView")),
    )
    super({ container, hooks, layout: "3d", placeNew: placeDeep, slot })
    this.painter = painter
    this.camera = new DeepCamera(
      painter.layer.canvas,
      () => this.changed(),
      () => this.stopSwing(),
    )
    // The pointer and the flight control receive the whole canvas, so the painter and the camera
    // are assigned before them.
    this.input = new PointerInput3D(this)
    this.fly = new FlyControl(this)
    this.resize()
    // The handed over view is shown only if the camera has a height, after `resize`.
    if (this.arrival && this.camera.height > 0) this.camera.show(this.arrival.view)
  }

  // Data

  protected override get isBusy(): boolean {
    return super.isBusy || this.flat !== null
  }

  protected override firstPlaces(): PlaceOf {
    const places = this.pickSaved3DLayout()
    return id => {
      const point = places.get(id)
      // A note without a saved place gives undefined, and a saved point without depth lies at 0.
      return point && [point.x, point.y, point.z ?? 0]
    }
  }

  private pickSaved3DLayout(): ReadonlyMap<string, SavedPoint> {
    const { positions, law } = loadGraphPositions("3d")
    // A saved deep layout is used only if it was made under the current law and has no outliers.
    // Otherwise the classic layout is lifted into space, or, if that is empty too, the places
    // handed over on arrival.
    if (positions.size > 0 && law === squareLaw && !hasOutliers(positions)) return positions
    const flat = loadGraphPositions("classic").positions
    return liftTo3D(flat.size > 0 ? flat : (this.arrival?.positions ?? flat))
  }

  protected override afterReplace(): void {
    this.fly.forget(this.isShown)
    // A glide pairs coordinates with notes by index, so its target no longer fits once the notes
    // are replaced.
    this.glide.stop()
  }

  protected override settledPlaces(): ArrayLike<number> {
    // While flattening, the places on the screen are squashed, so the deep ones kept aside count
    // instead. An answer not yet taken by a frame is newer than both and goes first.
    const end = this.flat?.real ?? this.glide.end
    return this.client.latest ?? end ?? super.settledPlaces()
  }

  protected override store(entries: readonly (readonly [string, SavedPoint])[]): void {
    saveGraphPositions(entries, this.client.heat, "3d")
  }

  protected override mirror([x = 0, y = 0]: Iterable<number>) {
    // The y axis points the other way in the flat graph: [3, 5] becomes [3, -5, 0]. Applied twice,
    // it gives back the first two numbers.
    return [x, -y, 0]
  }

  // From flat to deep and back

  protected override arrive(handoff: GraphHandoff): void {
    super.arrive(handoff)
    this.swing = new Swing(this.camera, performance.now(), swingAngle)
  }

  private stopSwing(): void {
    // The swing is not dropped: `draw` keeps stepping it until it reports its end.
    if (this.swing) this.swing.angle = 0
  }

  /**
   * Flattens the graph, so that a flat graph can replace it. Without a layout the graph gets deep
   * again.
   */
  flatten(layout: FlatLayout | null): void {
    const { camera, graph } = this
    const { nodes } = graph
    // Asking again for the layout already under way changes nothing, and neither does null when
    // nothing is being flattened.
    if (layout === (this.flat?.layout ?? null)) return
    if (!layout) {
      this.unflatten()
      return
    }
    this.fly.endRoam(true)
    // With nothing to show, or with growth playing, there is no animation and the flat graph may
    // take over at once.
    if (!this.data || nodes.length === 0 || camera.height === 0 || this.player) {
      this.hooks.onFlattened(layout)
      return
    }
    this.input.drop()
    // Copied before the glide is stopped below, since `settledPlaces` may read the glide's target.
    // If a flattening to another layout is under way, this picks up its deep places, not the
    // squashed ones.
    const real = Float32Array.from(this.settledPlaces())
    const known = loadGraphPositions(layout).positions
    const saved = known.size > 0 ? known : loadGraphPositions("classic").positions
    const from = packPlaces(graph)
    const to = from.slice()
    for (const { id, index, place } of nodes) {
      const point = saved.get(id)
      // A note without a saved flat place keeps its x and y and only loses its depth.
      to.set(point ? this.mirror([point.x, point.y]) : [place[0]!, place[1]!, 0], 3 * index)
    }
    // `to` holds mirrored places, so mirroring them again gives the flat graph's own coordinates,
    // in which the view is fitted.
    const points = nodes.flatMap(({ index }) =>
      this.mirror([to[3 * index]!, to[3 * index + 1]!]).slice(0, 2),
    )
    const view = fitView(points, camera.width, camera.height)
    // These would move the notes or the camera against the flattening.
    this.morph = this.swing = null
    this.glide.stop()
    this.flat = new Flattening({
      layout,
      nodes,
      from,
      to,
      real,
      camera,
      view,
      now: performance.now(),
    })
    camera.takeOver()
    camera.isFree = false
    this.changed()
  }

  private unflatten(): void {
    if (!this.flat) return
    // Morphs from the places on the screen back to the deep ones. This has to happen before `flat`
    // is cleared, and `freeCamera` has to come after, because it reads `flat`.
    this.startMorph(packPlaces(this.graph), this.flat.real)
    this.swing = new Swing(this.camera, performance.now(), 0)
    this.flat = null
    this.freeCamera()
    this.camera.fitAgain()
    // Data that arrived in the meantime have waited.
    if (this.data) this.setData(this.data)
    this.changed()
  }

  /**
   * True as soon as flattening begins, not only once the graph looks flat.
   */
  get isFlat(): boolean {
    return this.flat !== null
  }

  // Growth

  override play(...how: Parameters<GraphScene["play"]>): void {
    // Growth abandons a flattening without calling `onFlattened`. `flat` is cleared first so that
    // `freeCamera` really frees the camera.
    this.flat = this.swing = null
    this.camera.fogIn = 1
    this.glide.stop()
    this.freeCamera()
    super.play(...how)
  }

  protected override reveal(count: number): void {
    super.reveal(count)
    // The flag keeps the message to the layout from being repeated with each further reveal.
    if (this.isCoarse || this.graph.nodes.length < manyNotes) return
    this.isCoarse = true
    this.client.theta(coarseTheta)
  }

  protected override finish(): void {
    this.isCoarse = false
    this.client.theta(defaultForceParams.theta)
    super.finish()
  }

  // The pointer

  nodeAt(point: ScreenPoint, slack = usualSlack): SceneNode | null {
    return this.painter.places.nodeAt(this.graph.nodes, point, slack)
  }

  /** Called before a node is dragged. The node keeps its depth. */
  take({ shown }: SceneNode): void {
    this.camera.takeOver()
    this.stopSwing()
    this.onPlane = this.camera.dragPlane(shown)
  }

  drag(node: SceneNode, point: ScreenPoint): void {
    const place = this.onPlane?.(point)
    if (!place) return
    place.forEach((value, axis) => {
      // The plane gives the place where the note is shown, which includes its offset. With the
      // pointer at 12 and an offset of 2, the place itself is 10.
      node.place[axis] = value - node.offset[axis]!
    })
    this.painter.positionsDirty = true
    this.client.drag(node)
  }

  letGo(node: SceneNode): void {
    this.client.release(node)
  }

  freeCamera(): void {
    // Call this after changing `flat` or ending a flight, as it reads both.
    this.camera.isFree = !this.flat && !this.fly.isRoaming
  }

  // Flying

  setFlying(isOn: boolean): void {
    this.fly.setFlying(isOn)
  }

  get isRoaming(): boolean {
    return this.fly.isRoaming
  }

  get canvas(): HTMLElement {
    return this.painter.layer.canvas
  }

  get nodes(): readonly SceneNode[] {
    return this.graph.nodes
  }

  get center() {
    return this.camera.center.toArray()
  }

  get radius(): number {
    return this.camera.radius
  }

  get focal(): number {
    return this.camera.focal
  }

  get view(): CameraView {
    return { position: this.camera.eye.position.toArray(), target: this.camera.target.toArray() }
  }

  set view({ position, target }: CameraView) {
    this.camera.lookFrom(position, target)
  }

  setRoaming(isRoaming: boolean): void {
    this.camera.takeOver()
    if (isRoaming) {
      // A drag or a swing must not go on while the flight steers the camera.
      this.input.drop()
      this.swing = null
      this.camera.fogIn = 1
    }
    this.camera.isRoaming = isRoaming
    this.camera.isFree = !isRoaming
  }

  // Drawing

  protected override draw(time: FrameTime): boolean {
    const { camera, selection, graph, fly, input } = this
    const { now, frames, isCalm } = time
    // Infinity puts every motion timed by it at its end: the glide's share, for example, is
    // clamped to 1, so notes jump straight to their targets.
    const motionTime = isCalm ? Infinity : now
    this.takePositions(now)
    // The dragged note is left out, or the glide would pull it away from the pointer.
    const glides = this.glide.glideFrame(graph.nodes, motionTime, input.dragged)
    const morphs = this.tween(time)
    const flattens = this.flat?.flatStep(motionTime) ?? false
    const floats = selection.focusStep(graph, now, isCalm ? 0 : wobbleReach / camera.scale)
    if (glides || morphs || flattens || floats) this.painter.positionsDirty = true
    // Measured after the notes have moved and before the camera steps, so that the camera works
    // with this frame's places.
    if (this.painter.positionsDirty || this.painter.linksDirty) camera.measure(graph.nodes)
    // Read before the step, so that the frame in which the swing ends still counts as moving.
    const swings = this.swing !== null
    if (this.swing && !this.swing.step(motionTime)) this.swing = null
    // A requested flight waits until there are notes and neither a morph nor a flattening is
    // moving them.
    if (fly.isWaiting && !this.morph && !this.flat && graph.nodes.length > 0) fly.beginRoam(now)
    const looks = fly.isRoaming ? fly.roamStep(now) : !this.flat && camera.step(frames)
    const isMoving = glides || morphs || flattens || floats || swings || looks
    this.container.dataset.cameraMoving = String(looks || flattens)
    const fades = this.paint(frames)
    // Set after `takePositions` has used the old value. With the last frame at 1000, this one at
    // 1016 and an interval of 32 ms, a new glide is already halfway in its first frame.
    this.lastDrawn = now
    // Reported only after the last flat frame has been painted, so the flat graph replaces a
    // picture that looks like it.
    if (flattens && this.flat?.isDone) {
      this.leave(camera.flatView)
      this.hooks.onFlattened(this.flat.layout)
    }
    return isMoving || fades
  }

  private takePositions(now: number): void {
    const { latest } = this.client
    if (!latest) return
    // Cleared so that an answer is taken only once.
    this.client.latest = null
    // While flattening, an answer moves nothing on the screen; it only updates where the notes
    // return to. During a morph it becomes the new target.
    if (this.flat) this.flat.real = latest
    else if (this.morph) this.morph.to = latest
    else this.glide.take(this.graph.nodes, latest, now, this.lastDrawn)
  }

  private paint(frames: number): boolean {
    const { camera, selection, graph, fly, input, container, painter } = this
    const { isRoaming } = fly
    if (isRoaming) this.highlight = fly.hover()
    else if (!input.dragged) {
      // During a drag this branch is skipped, so the highlight stays as it was.
      const isOver = input.pointer !== null && !camera.orbiting && !this.flat
      this.highlight = isOver ? this.nodeAt(input.pointer!) : null
    }
    const grip = camera.orbiting ? "grabbing" : input.isShifting ? "grab" : ""
    container.style.cursor = grip || (this.highlight ? "pointer" : "")
    const isDeserted = isRoaming && painter.places.isDeserted(graph.nodes.length)
    // The hook hears only of changes. Outside a flight the graph never counts as deserted, so
    // ending one also reports the return.
    if (isDeserted !== this.isDeserted) this.hooks.onDeserted(isDeserted)
    this.isDeserted = isDeserted
    const looked = this.lookedAt()
    return painter.paint({
      ...looked,
      named: fly.aim ? [...looked.named, fly.aim] : looked.named,
      graph,
      camera,
      selection,
      frames,
      largest: isRoaming ? largestInFlight : Infinity,
      crosshair: isRoaming && fly.isLocked ? { isOnNode: fly.aim !== null } : null,
    })
  }

  override destroy(): void {
    super.destroy()
    this.fly.stop()
    this.input.stop()
    this.camera.stop()
    // The painter goes last, because the camera works on its canvas until it is stopped.
    this.painter.destroy()
  }
}
