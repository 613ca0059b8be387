/*
 * Draws the flat graph on a canvas, either of all notes or around one center note, and wraps it as
 * a React component. The scene class adds to `GraphScene` what is special to two dimensions: first
 * places, the search for the node under a pointer, dragging and painting. In each drawing step it
 * takes the newest positions from the layout client, moves the morph, the selection and the camera
 * on, and then paints. Whether `center` is set decides where positions are stored, how a selection
 * works and when the view fits itself again. The component passes later changes of layout and
 * current note to the scene it already has.
 */
import { useEffect } from "react"
import { translate } from "#model/i18n/translate.ts"
import { heldAlpha } from "../layout/layoutMessages.ts"
import { type FrameTime, GraphScene } from "../shared/graphScene.ts"
import { type ScreenPoint, usualSlack } from "../shared/graphTaps.ts"
import { faintestTitle, showAllLocalLabels, titleClarity } from "../shared/labelPlacement.ts"
import { packPlaces } from "../shared/layoutClient.ts"
import { wobbleReach } from "../shared/neighbourMotion.ts"
import { placeNewNodes } from "../shared/nodePlacement.ts"
import {
  getLocalLayout,
  loadGraphPositions,
  putLocalLayout,
  type SavedPoint,
  saveGraphPositions,
} from "../shared/savedPositions.ts"
import {
  isPlaced,
  largestRadius,
  type PlaceNew,
  type PlaceOf,
  type SceneNode,
} from "../shared/sceneGraph.ts"
import { emptySelection, focusSize } from "../shared/sceneSelection.ts"
import {
  type GraphCanvasHooks,
  type GraphCanvasProps,
  useGraphCanvas,
} from "../shared/useGraphCanvas.tsx"
import type { FlatLayout, HandoffSlot } from "../shared/viewHandover.ts"
import { Camera2D } from "./camera2D.ts"
import { GraphPainter } from "./graphPainter.ts"
import { PointerInput2D } from "./pointerInput2D.ts"

// The flat graph shows all notes in one of two shapes, or the surroundings of one note

interface GraphCanvas2DOptions {
  readonly container: HTMLElement
  readonly overlay: HTMLCanvasElement
  readonly hooks: GraphCanvasHooks
  readonly layout: FlatLayout
  /** The note in the middle of a local graph. */
  readonly center?: string | undefined
  /**
   * Used only without a `center`; the constructor doesn't pass it on for a local graph.
   */
  readonly slot?: HandoffSlot | undefined
}

/**
 * Gives one list of neighbours for each new node, with just those that have a place already. The
 * list is empty if none has.
 */
const placeFlat: PlaceNew = (nodes, radius) => {
  const neighbours = nodes.map(({ near }) =>
    [...near].filter(isPlaced).map(({ place: [x = 0, y = 0] }) => ({ x, y })),
  )
  return placeNewNodes(neighbours, radius).map(({ x, y }) => [x, y])
}

class GraphCanvas2D extends GraphScene {
  readonly camera = new Camera2D()
  protected readonly painter: GraphPainter
  protected readonly input: PointerInput2D
  private readonly center: string | undefined
  private layout: FlatLayout

  /** Throws if the browser has no WebGL. */
  constructor({ container, overlay, hooks, layout, center, slot }: GraphCanvas2DOptions) {
    // Made before `super` runs, so if it throws, the base class has not set anything up yet.
    const painter = new GraphPainter(container, overlay, () =>
      hooks.onError(translate("sigmaCanvas.graphicsAccelerationIsUnavailableReopenThisView")),
    )
    const isGlobal = center === undefined
    super({ container, hooks, layout, placeNew: placeFlat, slot: isGlobal ? slot : undefined })
    // These fields are set only after `super` has returned, so the base constructor must not
    // depend on overrides that read them.
    this.center = center
    this.layout = layout
    this.painter = painter
    this.input = new PointerInput2D(this)
    // The size comes before the arriving view, because `show` works out the pan from half the
    // camera's width and height.
    this.resize()
    if (this.arrival) this.camera.show(this.arrival.view)
  }

  override get isGlobal(): boolean {
    return this.center === undefined
  }

  /** The note in the middle of a local graph. */
  private get home(): SceneNode | null {
    return this.graph.byId.get(this.center ?? "") ?? null
  }

  // Data

  protected override firstPlaces(): PlaceOf {
    // Saved places go before those another graph handed over, and the center is at the origin
    // whatever was saved. The result is undefined for a node that neither source knows.
    const { arrival } = this
    const saved = this.center === undefined ? this.pickSavedLayout() : getLocalLayout(this.center)
    return id => {
      if (id === this.center) return [0, 0]
      const point = saved?.get(id) ?? arrival?.positions.get(id)
      return point && [point.x, point.y]
    }
  }

  /**
   * A layout that has no saved positions yet starts from those of "classic".
   */
  private pickSavedLayout(): ReadonlyMap<string, SavedPoint> {
    const { positions } = loadGraphPositions(this.layout)
    return positions.size > 0 ? positions : loadGraphPositions("classic").positions
  }

  protected override afterReplace(): void {
    this.pinHome()
    // A local graph always shows all of its notes. In the graph of all notes the user's view stays.
    if (!this.isGlobal) this.camera.fitAgain()
  }

  private pinHome(): void {
    if (this.home) this.client.pin(this.home)
  }

  // Layouts

  setLayout(layout: FlatLayout): void {
    // The component's effect also calls this right after the scene is made, with the layout it
    // already has. Nothing must happen then.
    if (layout === this.layout) return
    this.stop()
    this.input.drop()
    // Must come before `this.layout` changes, since `store` files positions under that field.
    this.save()
    this.layout = layout
    this.client.hasMoved = false
    const { nodes } = this.graph
    if (nodes.length === 0) {
      this.client.shape(layout, 0)
      return
    }
    const saved = loadGraphPositions(layout)
    const from = packPlaces(this.graph)
    const to = from.slice()
    // A node with a saved place gets -1 and that place as its target; another keeps its own index
    // and stays where it is. With three nodes of which only the second was saved, `keep` is [0,
    // -1, 2] and `unknown` is 2.
    const keep = Int32Array.from(nodes, ({ id, index }) => {
      const point = saved.positions.get(id)
      if (!point) return index
      to[2 * index] = point.x
      to[2 * index + 1] = point.y
      return -1
    })
    const unknown = keep.filter(old => old >= 0).length
    this.startMorph(from, to)
    if (unknown === nodes.length) this.client.shape(layout, 1)
    else {
      this.client.shape(layout, 0)
      // If some nodes have no saved place, the layout needs at least `heldAlpha` to find them one.
      // Otherwise it goes on with the heat it was saved with.
      const alpha = unknown > 0 ? Math.max(heldAlpha, saved.alpha) : saved.alpha
      // Passes a copy, since the morph was just given `to` itself.
      this.client.replace(this.graph, keep, alpha, to.slice())
    }
    this.camera.fitAgain()
    this.changed()
  }

  protected override mirror([x = 0, y = 0]: readonly number[]) {
    return [x, y]
  }

  protected override store(entries: readonly (readonly [string, SavedPoint])[]): void {
    if (this.center !== undefined) putLocalLayout(this.center, new Map(entries))
    else saveGraphPositions(entries, this.client.heat, this.layout)
  }

  // Selection

  /** In a local graph, marks the note that is open beside it. */
  mark(id: string | null): void {
    // The center is never marked: its own id, like an unknown one, clears the mark.
    const node = id === this.center ? null : (this.graph.byId.get(id ?? "") ?? null)
    if (node !== this.selection.state.selected) this.select(node)
  }

  protected override select(node: SceneNode | null): void {
    if (this.isGlobal) super.select(node)
    else if (node !== this.selection.state.selected) {
      // A local graph has no walk from note to note, so the state is replaced outright instead of
      // going through the base class.
      this.selection.state = { ...emptySelection, selected: node }
      this.changed()
    }
  }

  // The pointer

  nodeAt(point: ScreenPoint, slack = usualSlack): SceneNode | null {
    const { scale } = this.camera
    const { x, y } = this.camera.toGraph(point)
    const { nodes, shown } = this.graph
    // The reach of the largest node is the first limit, so distant nodes drop out before their own
    // radius is worked out.
    const farthest = largestRadius * focusSize * Math.sqrt(scale) + slack
    let [nearest, best]: [SceneNode | null, number] = [null, farthest ** 2]
    for (let i = 0; i < nodes.length; i++) {
      const [dx, dy] = [shown[2 * i]! - x, shown[2 * i + 1]! - y]
      // Squared distance in screen pixels. At scale 2, a node 3 to the side and 4 below gives (9 +
      // 16) * 4 = 100, which is 10 pixels.
      const distance = (dx * dx + dy * dy) * scale * scale
      if (distance < best && distance < (this.camera.radiusOf(nodes[i]!) + slack) ** 2) {
        best = distance
        nearest = nodes[i]!
      }
    }
    return nearest
  }

  drag(node: SceneNode, point: ScreenPoint): void {
    const { x, y } = this.camera.toGraph(point)
    // Without this the camera could go on fitting itself and move the graph away under the
    // pointer.
    this.camera.takeOver()
    // The offset is taken off, so that place plus offset lies exactly under the pointer.
    node.place[0] = x - node.offset[0]!
    node.place[1] = y - node.offset[1]!
    this.client.drag(node)
  }

  letGo(node: SceneNode): void {
    // The center of a local graph is pinned where it was dropped, while other nodes go back to the
    // layout.
    if (node === this.home) this.pinHome()
    else this.client.release(node)
  }

  // Drawing

  protected override draw(time: FrameTime): boolean {
    const { camera, selection, graph, input } = this
    const { now, frames, isCalm } = time
    if (isCalm) camera.halt()
    this.takePositions()
    const isMorphing = this.tween(time)
    // Divided by the scale, so the wobble covers the same number of pixels at each zoom.
    const reach = this.isGlobal && !isCalm ? wobbleReach / camera.scale : 0
    const floats = selection.focusStep(graph, now, reach)
    const flies = camera.step(graph.places, frames, input.isPanning)
    this.container.dataset.cameraMoving = String(flies)
    // `paint` stands first because `||` would skip it if an earlier operand were true.
    return this.paint(frames) || isMorphing || floats || flies
  }

  private takePositions(): void {
    const { latest } = this.client
    if (!latest) return
    this.client.latest = null
    // During a morph new positions only change where it leads; writing them to the nodes would
    // make them jump.
    if (this.morph) {
      this.morph.to = latest
      return
    }
    const { dragged } = this.input
    // The new positions overwrite the dragged node's place too, so it is kept aside and put back.
    const held = dragged?.place.slice()
    this.graph.places.set(latest)
    if (held) dragged?.place.set(held)
  }

  private paint(frames: number): boolean {
    const { camera, selection, graph, input, center } = this
    if (!input.dragged) {
      const isOver = input.pointer !== null && !input.isPanning
      this.highlight = isOver ? this.nodeAt(input.pointer!) : null
    }
    this.container.style.cursor = input.isPanning ? "grabbing" : this.highlight ? "pointer" : ""
    // A local graph shows its titles at full strength at every zoom. In the graph of all notes
    // they depend on the scale, and below `faintestTitle` no nodes are passed for naming.
    const clarity = center ? 1 : titleClarity(camera.scale)
    return this.painter.paint({
      ...this.lookedAt(),
      graph,
      camera,
      selection,
      frames,
      home: this.home,
      nodes: clarity < faintestTitle ? [] : graph.byWeight,
      clarity: () => clarity,
      all: center !== undefined && showAllLocalLabels(graph.nodes.length, camera.scale),
    })
  }

  override destroy(): void {
    super.destroy()
    this.leave(this.camera.view)
    this.input.stop()
    this.painter.destroy()
  }
}

interface GlobalCanvasProps extends GraphCanvasProps {
  /** The note in the middle of a local graph. */
  readonly center?: string | undefined
  /** The note in the main area, which a local graph marks. */
  readonly current?: string | null | undefined
  readonly layout: FlatLayout
}

/** The flat graph as a component. */
const GlobalCanvas = (props: GlobalCanvasProps) => {
  const { snapshot, center, current, layout, handoff } = props
  const [scene, element] = useGraphCanvas(
    props,
    place => new GraphCanvas2D({ ...place, layout, center, slot: handoff }),
  )
  useEffect(() => scene?.setLayout(layout), [scene, layout])
  // `snapshot` is a dependency although the effect doesn't read it: new data may bring in the
  // current note, which can only then be marked.
  useEffect(() => {
    if (center !== undefined) scene?.mark(current ?? null)
  }, [scene, center, current, snapshot])
  return element
}

export default GlobalCanvas
