/** The flat graph: of all notes in one of two shapes, or of what surrounds one note. */
import type { GraphPace } from "#core/navigation/notes/viewPreferences.ts"
import { translate } from "#model/i18n/translate.ts"
import { wantsLessMotion } from "#shared/lib/platform.ts"
import { heldAlpha } from "../layout/forceParams.ts"
import type { GraphCanvas, GraphCanvasHooks } from "../shared/graphCanvas.ts"
import type { GraphPalette } from "../shared/graphPalette.ts"
import type { GrowthPlan } from "../shared/growthPlan.ts"
import { GrowthPlayer } from "../shared/growthPlayer.ts"
import { showAllLocalLabels } from "../shared/labelPlacement.ts"
import { LayoutClient, packPlaces } from "../shared/layoutClient.ts"
import { Morph } from "../shared/morph.ts"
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
  type PlaceNew,
  type PlaceOf,
  type SceneData,
  SceneGraph,
  type SceneNode,
} from "../shared/sceneGraph.ts"
import { SceneSelection } from "../shared/sceneSelection.ts"
import {
  emptySelection,
  nextSelectionState,
  type SelectionEvent,
  type SelectionState,
} from "../shared/selectionState.ts"
import { type GraphHandoff, type HandoffSlot, takeHandoff } from "../shared/viewHandover.ts"
import { Camera2D, type ScreenPoint } from "./camera2D.ts"
import { GraphPainter } from "./graphPainter.ts"
import { screenRadius } from "./overlay2D.ts"
import { PointerInput2D } from "./pointerInput2D.ts"

export type FlatLayout = "classic" | "brain"

/**
 * The drawing loop goes to sleep after this many frames in a row without movement, about a second
 * on a 60 Hz screen.
 */
const idleFrames = 60
/** In pixels, by which a pointer may miss a node. */
const slack = 3
/**
 * In pixels, since it is divided by the scale before use: 5 graph units at scale 0.5.
 */
const wobbleReach = 2.5

interface GraphCanvas2DOptions {
  readonly container: HTMLElement
  readonly overlay: HTMLCanvasElement
  readonly hooks: GraphCanvasHooks
  readonly layout: FlatLayout
  /** The note of a local graph. */
  readonly center?: string | undefined
  readonly slot?: HandoffSlot | undefined
}

/**
 * Gives one list of neighbours for each new node, holding just those already placed, so that it
 * can start near them. A node without placed neighbours gets an empty list.
 */
const placeFlat: PlaceNew = (nodes, radius) => {
  const neighbours = nodes.map(({ near }) =>
    [...near].filter(isPlaced).map(({ place: [x = 0, y = 0] }) => ({ x, y })),
  )
  return placeNewNodes(neighbours, radius).map(({ x, y }) => [x, y])
}

/**
 * Data go from `setData` into the scene graph and on to the layout client. Its replies wait in
 * `client.latest` until the next frame takes them. Whatever changes the picture must call
 * `changed`, or a sleeping loop won't draw it.
 */
export class GraphCanvas2D implements GraphCanvas {
  readonly container: HTMLElement
  readonly hooks: GraphCanvasHooks
  readonly camera = new Camera2D()
  readonly selection = new SceneSelection()
  private readonly graph = new SceneGraph(2, placeFlat)
  private readonly painter: GraphPainter
  private readonly input: PointerInput2D
  private readonly client: LayoutClient
  private readonly observer: ResizeObserver
  private readonly center: string | undefined
  private readonly slot: HandoffSlot | undefined
  private layout: FlatLayout
  /**
   * Taken from the slot in the constructor, used by the first `setData` and cleared there.
   */
  private arrival: GraphHandoff | null
  /**
   * The data given last. During a replay the graph holds only part of them, and `finish` then
   * shows them in full.
   */
  private data: SceneData | null = null
  /**
   * While this is set, replies of the layout change its target and don't move the nodes directly.
   */
  private morph: Morph | null = null
  private player: GrowthPlayer | null = null
  private highlight: SceneNode | null = null
  /** Found by a search: named as long as nothing else is. */
  private found: SceneNode | null = null
  private idle = 0
  /**
   * The id of the requested animation frame, or 0 if none is waiting.
   */
  private queued = 0
  private lastFrame = 0
  private isReady = false
  private isDead = false

  /** Fails where there is no WebGL. */
  constructor({ container, overlay, hooks, layout, center, slot }: GraphCanvas2DOptions) {
    this.container = container
    this.hooks = hooks
    this.center = center
    this.slot = center === undefined ? slot : undefined
    this.layout = layout
    // Comes before the layout client and the observer, so if it throws, neither has been started.
    this.painter = new GraphPainter(container, overlay, () =>
      hooks.onError(translate("sigmaCanvas.graphicsAccelerationIsUnavailableReopenThisView")),
    )
    this.arrival = takeHandoff(this.slot)
    this.client = new LayoutClient({
      name: "graph-layout",
      layout,
      onReply: done => {
        // During a replay the graph is incomplete, and saving would store the places of just some
        // notes.
        if (done && !this.player) this.save()
        this.changed()
      },
    })
    this.input = new PointerInput2D(this)
    this.observer = new ResizeObserver(() => this.resize())
    this.observer.observe(container)
    // The size must be known before `show`, which works out the pan from half the width and
    // height.
    this.resize()
    if (this.arrival) this.camera.show(this.arrival.view)
  }

  get isGlobal(): boolean {
    return this.center === undefined
  }

  /** The note that a local graph is about. */
  private get home(): SceneNode | null {
    return this.graph.byId.get(this.center ?? "") ?? null
  }

  /**
   * Compares the node itself, not just its id: a node that was replaced by another with the same
   * id counts as gone.
   */
  private readonly isShown = (node: SceneNode): boolean => this.graph.byId.get(node.id) === node

  // Data

  setData(data: SceneData): void {
    const isFirst = this.data === null
    this.data = data
    // Looks are updated even if the graph stays the same or a replay is running, as both cases
    // return before the graph is touched.
    for (const look of data.nodes) {
      this.player?.looks.set(look.id, look)
      const node = this.graph.byId.get(look.id)
      if (node) node.look = look
    }
    this.painter.hasNewLooks = true
    this.changed()
    // The data are shown once the growth has been replayed.
    if (this.player || this.graph.matches(data)) return
    // `keep` tells for each node the index it had before, or -1 if it is new. The morph and the
    // layout client both need it to match old places with new numbers.
    const { keep } = this.graph.update(data, isFirst ? this.firstPlaces() : undefined)
    this.afterUpdate(keep)
    this.client.replace(this.graph, keep, isFirst ? 1 : heldAlpha)
    this.pinHome()
    // All that surrounds a note; in the graph of everything the user keeps what he looks at.
    if (!this.isGlobal) this.camera.fitAgain()
    // Comes after the graph was filled, because `arrive` looks up the nodes by id.
    if (isFirst && this.arrival) this.arrive(this.arrival)
    this.arrival = null
  }

  /** Where nodes begin: where they were last, or where another graph has just shown them. */
  private firstPlaces(): PlaceOf {
    // Holds on to the arrival in a constant, as `setData` clears the field afterwards. A saved
    // place goes before a handed-over one, and the center is at the origin in any case.
    const { arrival } = this
    const saved = this.center === undefined ? this.savedPlaces() : getLocalLayout(this.center)
    return id => {
      if (id === this.center) return [0, 0]
      const point = saved?.get(id) ?? arrival?.positions.get(id)
      return point && [point.x, point.y]
    }
  }

  /**
   * A layout without saved positions borrows those of "classic".
   */
  private savedPlaces(): ReadonlyMap<string, SavedPoint> {
    const { positions } = loadGraphPositions(this.layout)
    return positions.size > 0 ? positions : loadGraphPositions("classic").positions
  }

  /** Whatever remembers a node must not hold on to those that went. */
  private afterUpdate(keep: Int32Array): void {
    const { isShown, selection } = this
    this.painter.hasNewLinks = true
    this.morph?.renumber(this.graph.nodes, keep)
    this.input.forget(isShown)
    this.camera.forget(isShown)
    if (this.highlight && !isShown(this.highlight)) this.highlight = null
    if (this.found && !isShown(this.found)) this.found = null
    // Read before the calls below change the state, so each check is about the selection as it was
    // before the update.
    const { anchor, selected, seen } = selection.state
    // A walk can't go on without its anchor, so it is cancelled. If only visited nodes are gone,
    // the walk stays and they are taken out of it.
    if (anchor && !isShown(anchor)) this.walk({ type: "cancel" }, true)
    else if ([...seen].some(node => !isShown(node))) {
      this.apply({ anchor, selected, seen: new Set([...seen].filter(isShown)) }, null, true)
    }
    // Not quiet, unlike the two cases above, so in the graph of all notes `onSelect` can report
    // that the selection is gone.
    if (selected && !isShown(selected)) this.select(null)
    selection.refresh(this.graph)
  }

  private pinHome(): void {
    if (this.home) this.client.pin(this.home)
  }

  // Layouts

  setLayout(layout: FlatLayout): void {
    if (layout === this.layout) return
    // Ends a running replay first, which brings in all nodes, so that the steps below work on the
    // whole graph.
    this.stop()
    this.input.drop()
    // `save` files the places under `this.layout`, so it has to run before that changes.
    this.save()
    this.layout = layout
    // Keeps `save` from storing the places of the old shape under the new layout before anything
    // has moved in it.
    this.client.hasMoved = false
    const { nodes } = this.graph
    if (nodes.length === 0) {
      this.client.shape(layout, 0)
      return
    }
    const saved = loadGraphPositions(layout)
    const from = packPlaces(nodes)
    const to = from.slice()
    // -1 stands for a node whose saved place was written into `to`; the others keep their index
    // and place. If only the first of four nodes was saved, this gives [-1, 1, 2, 3] and `unknown`
    // is 3.
    const keep = Int32Array.from(nodes, ({ id, index }) => {
      const point = saved.positions.get(id)
      if (!point) return index
      to[2 * index] = point.x
      to[2 * index + 1] = point.y
      return -1
    })
    const unknown = keep.filter(old => old >= 0).length
    this.morph = new Morph(from, to, 2, performance.now())
    // With no saved places the start and the target are the same, and the layout has to work out
    // the new shape by itself.
    if (unknown === nodes.length) this.client.shape(layout, 1)
    else {
      this.client.shape(layout, 0)
      // A fully saved layout goes on at its saved heat. If nodes are missing, it gets at least
      // `heldAlpha` so that they can settle.
      const alpha = unknown > 0 ? Math.max(heldAlpha, saved.alpha) : saved.alpha
      // The morph keeps `to`, so the client gets a copy.
      this.client.replace(this.graph, keep, alpha, to.slice())
    }
    this.camera.fitAgain()
    this.changed()
  }

  /** From where the deep graph left them, the nodes go to their places in this one. */
  private arrive({ positions, selected, anchor, seen }: GraphHandoff): void {
    const { nodes, byId } = this.graph
    // The target is where this graph has placed the nodes. One that was not handed over starts at
    // its target and so stands still.
    const to = packPlaces(nodes)
    const from = to.slice()
    for (const { id, index } of nodes) {
      const point = positions.get(id)
      if (point) from.set([point.x, point.y], 2 * index)
    }
    for (const node of nodes) node.fade = 1
    for (const link of this.graph.links) link.fade = 1
    this.morph = new Morph(from, to, 2, performance.now())
    const find = (id: string | null) => byId.get(id ?? "") ?? null
    const anchored = find(anchor)
    // Visited nodes mean something only along with an anchor, so without one they are dropped. Ids
    // that this graph lacks are left out.
    const next = {
      anchor: anchored,
      selected: find(selected),
      seen: new Set(anchored ? seen.map(find).filter(node => node !== null) : []),
    }
    // Quiet, so that the view taken over stays as it is and `onSelect` isn't called for a
    // selection made elsewhere.
    if (next.anchor || next.selected) this.apply(next, null, true)
  }

  /** Where the layout has the nodes, which may not have been drawn yet. */
  private save(): void {
    const { nodes } = this.graph
    if (nodes.length === 0 || !this.client.hasMoved) return
    // The newest reply goes first, then the target of a morph. The nodes' own places come last,
    // since in the middle of a morph they are only on their way.
    const places = this.client.latest ?? this.morph?.to ?? packPlaces(nodes)
    const entries = nodes.map(
      ({ id, index }) => [id, { x: places[2 * index]!, y: places[2 * index + 1]! }] as const,
    )
    if (this.center !== undefined) putLocalLayout(this.center, new Map(entries))
    else saveGraphPositions(entries, this.client.heat, this.layout)
  }

  /** For the deep graph that takes the place of this one. */
  private leave(): void {
    const { camera, slot } = this
    const { nodes } = this.graph
    // A width of 0 means that the container never had a size, so there is no view to hand over.
    if (!slot || nodes.length === 0 || camera.width === 0) return
    const { anchor, selected, seen } = this.selection.state
    // Hands over positions as drawn, not as laid out, so the next graph can start from what was on
    // the screen. Nodes without finite coordinates are left out.
    const drawn = nodes.filter(({ shown }) => shown.every(Number.isFinite))
    slot.current = {
      positions: new Map(drawn.map(({ id, shown: [x = 0, y = 0] }) => [id, { x, y }])),
      view: camera.view,
      selected: selected?.id ?? null,
      anchor: anchor?.id ?? null,
      seen: [...seen].map(({ id }) => id),
    }
  }

  // Growth

  play(plan: GrowthPlan, pace: GraphPace): void {
    if (!this.data || plan.order.length === 0) return
    if (this.selection.node) this.select(null)
    // Empties the graph, after which `reveal` fills it again in the order of the plan.
    const keep = this.graph.update({ nodes: [], edges: [] }).keep
    this.morph = null
    this.afterUpdate(keep)
    // Must be set before `reveal`, which does nothing without a player.
    this.player = new GrowthPlayer(plan, pace, this.data.nodes, performance.now())
    this.camera.fitAgain()
    this.camera.jumps = true
    this.reveal(1)
    this.changed()
  }

  setPace(pace: GraphPace): void {
    if (this.player) this.player.pace = pace
  }

  stop(): void {
    if (!this.player) return
    // Brings in all that is left at once, then ends the replay as if it had run through.
    this.reveal(this.player.plan.order.length)
    this.finish()
  }

  /**
   * `count` is how many nodes shall be there in total, not how many to add, and a lower one is
   * ignored. With 10 nodes and a count of 14, nodes 10 to 13 are appended and only they and their
   * links are added to the layout.
   */
  private reveal(count: number): void {
    const { nodes, links } = this.graph
    const [firstNode, firstLink] = [nodes.length, links.length]
    if (!this.player || count <= firstNode) return
    this.graph.append(this.player.stretch(firstNode, count))
    this.painter.hasNewLinks = this.painter.hasNewLooks = true
    // The first stretch replaces whatever the layout still holds, and -1 throughout says that no
    // node has an earlier place there.
    if (firstNode > 0) this.client.add(this.graph, firstNode, firstLink, heldAlpha)
    else this.client.replace(this.graph, new Int32Array(count).fill(-1), heldAlpha)
  }

  private advance(now: number): void {
    const { player, graph, hooks } = this
    if (!player) return
    this.reveal(player.advance(now))
    // Reported before the check for the end, so that the null from `finish` is the last progress
    // anyone hears of.
    const progress = player.progress(graph.nodes.length, graph.links.length, now)
    if (progress) hooks.onProgress(progress)
    if (graph.nodes.length === player.plan.order.length) this.finish()
  }

  private finish(): void {
    // Must come before `setData`, which leaves the graph alone as long as there is a player.
    this.player = null
    this.hooks.onProgress(null)
    this.hooks.onPlayEnd()
    if (this.data) this.setData(this.data)
  }

  // Selection

  selectNode(id: string): void {
    const node = this.graph.byId.get(id)
    if (!node) return
    // Whoever asks for the same note again wants to go there again.
    if (node === this.selection.state.selected) {
      // Cleared directly, without telling anyone, because `select` returns at once for a node that
      // is already selected.
      this.selection.state = { ...this.selection.state, selected: null }
    }
    this.select(node)
  }

  /** Of a local graph: the note that is open beside it. */
  mark(id: string | null): void {
    // The center itself is never marked; its id clears the mark, as null does.
    const node = id === this.center ? null : (this.graph.byId.get(id ?? "") ?? null)
    if (node !== this.selection.state.selected) this.select(node)
  }

  focus(id: string | null): void {
    // An unknown id or null clears the found note. Otherwise the camera zooms in to at least 0.8
    // and keeps a larger scale.
    this.found = this.graph.byId.get(id ?? "") ?? null
    if (this.found) this.camera.flyTo(this.found, Math.max(this.camera.scale, 0.8))
    this.changed()
  }

  private select(node: SceneNode | null): void {
    const { anchor, selected } = this.selection.state
    // With an anchor, choosing the selected node again still counts, since it is a step of the
    // walk.
    if (node === selected && !anchor) return
    if (this.isGlobal) this.walk({ type: "walk", node })
    else this.selection.state = { ...emptySelection, selected: node }
    this.changed()
  }

  /** Quietly, the camera stays and nobody is told. */
  walk(event: SelectionEvent<SceneNode>, isQuiet = false): void {
    const { next, fly } = nextSelectionState(this.selection.state, event)
    this.apply(next, fly, isQuiet)
  }

  /**
   * The state changes even when quiet; only the flight and the report are left out. On a screen of
   * 900 by 600 with a ring of 100, the flight goes to scale 600 / 3 / 100 = 2, where the ring is
   * 400 pixels across.
   */
  private apply(next: SelectionState<SceneNode>, fly: SceneNode | null, isQuiet: boolean): void {
    const { camera, selection, hooks } = this
    const isNews = selection.select(next)
    this.changed()
    if (isQuiet) return
    // The neighbours' ring then takes two thirds of the screen.
    if (fly) camera.flyTo(fly, Math.min(camera.width, camera.height) / 3 / selection.ring)
    if (isNews) hooks.onSelect(next.selected?.id ?? null)
  }

  // The pointer

  nodeAt(point: ScreenPoint): SceneNode | null {
    const { scale } = this.camera
    const { x, y } = this.camera.toGraph(point)
    let [nearest, best]: [SceneNode | null, number] = [null, Infinity]
    for (const node of this.graph.nodes) {
      const [dx, dy] = [node.shown[0]! - x, node.shown[1]! - y]
      // Squared distance in screen pixels, so the comparison needs no root. At scale 0.5, a node
      // 12 to the side and 16 below gives (144 + 256) * 0.25 = 100, or 10 pixels.
      const distance = (dx * dx + dy * dy) * scale * scale
      if (distance < best && distance < (screenRadius(node, scale) + slack) ** 2) {
        best = distance
        nearest = node
      }
    }
    return nearest
  }

  drag(node: SceneNode, point: ScreenPoint): void {
    const { x, y } = this.camera.toGraph(point)
    // Otherwise the automatic fit would keep moving the view during the drag.
    this.camera.takeOver()
    // Taking off the offset makes place plus offset meet the pointer.
    node.place[0] = x - node.offset[0]!
    node.place[1] = y - node.offset[1]!
    this.client.drag(node)
  }

  letGo(node: SceneNode): void {
    // The center of a local graph stays fixed where it was dropped; other nodes are given back to
    // the layout.
    if (node === this.home) this.pinHome()
    else this.client.release(node)
  }

  // Drawing

  setTheme(palette: GraphPalette): void {
    this.painter.setTheme(palette)
    this.changed()
  }

  /** Wakes the drawing, which sleeps while nothing moves. */
  changed(): void {
    this.idle = 0
    // At most one frame waits at a time, and none is requested after `destroy`.
    if (this.queued === 0 && !this.isDead)
      this.queued = requestAnimationFrame(now => this.frame(now))
  }

  private resize(): void {
    const { clientWidth: width, clientHeight: height } = this.container
    // A container without a size keeps the camera's last one. If it never had one, `frame` stops
    // at a width of 0 until this method wakes it.
    if (width === 0 || height === 0) return
    this.camera.resize(width, height)
    this.painter.resize(width, height)
    this.changed()
  }

  private frame(now: number): void {
    const { camera, selection, graph, input } = this
    // Reset first, so that a call to `changed` during this frame can request the next one.
    this.queued = 0
    if (this.isDead || this.idle > idleFrames || camera.width === 0) return
    // Time is counted in sixtieths of a second: 25 ms give 25 * 0.06 = 1.5. The limit of 3 keeps
    // the camera from leaping after a pause.
    const isCalm = wantsLessMotion()
    // Then everything arrives at once.
    const frames = isCalm ? 100 : Math.min(3, Math.max(0, (now - this.lastFrame) * 0.06))
    this.lastFrame = now
    if (isCalm) camera.halt()
    // Nodes are revealed before positions are taken, and both come before the morph, selection and
    // camera steps, so that all of these see the same graph.
    this.advance(now)
    this.takePositions()
    // Read before the step that may end the morph, so its last frame still counts as movement.
    const isMorphing = this.morph !== null
    const morphTime = isCalm ? Infinity : now
    if (this.morph && !this.morph.step(graph.nodes, morphTime, input.dragged)) this.morph = null
    const reach = this.isGlobal && !isCalm ? wobbleReach / camera.scale : 0
    const floats = selection.step(graph.nodes, now, reach)
    const flies = camera.step(graph.nodes, frames, input.isPanning)
    this.container.dataset.cameraMoving = String(flies)
    const fades = this.draw(frames)
    // Reported once, after the first frame in which nodes were drawn.
    if (!this.isReady && graph.nodes.length > 0) {
      this.isReady = true
      this.hooks.onReady()
    }
    // A player counts as movement even if nothing else moves, or the loop could fall asleep
    // between two notes.
    const isMoving = isMorphing || floats || flies || fades || this.player !== null
    this.idle = isMoving ? 0 : this.idle + 1
    // Something in this frame may have called `changed` and requested the next one already.
    if (this.queued === 0) this.queued = requestAnimationFrame(next => this.frame(next))
  }

  private takePositions(): void {
    const { latest } = this.client
    if (!latest) return
    this.client.latest = null
    if (this.morph) {
      this.morph.to = latest
      return
    }
    const { dragged } = this.input
    for (const node of this.graph.nodes) {
      // A reply may be older than the nodes revealed last. With 20 numbers it covers the indexes 0
      // to 9, and the loop ends at node 10, whose place stays as it is.
      if (2 * node.index >= latest.length) break
      // The pointer decides where a dragged node is, not the layout.
      if (node === dragged) continue
      node.place[0] = latest[2 * node.index]!
      node.place[1] = latest[2 * node.index + 1]!
    }
  }

  /** Answers whether anything still fades. */
  private draw(frames: number): boolean {
    const { camera, selection, graph, input, center, painter } = this
    const { anchor, selected } = selection.state
    // During a drag the highlight stays as it was, even if the pointer passes over other nodes.
    if (!input.dragged) {
      const isOver = input.pointer !== null && !input.isPanning
      this.highlight = isOver ? this.nodeAt(input.pointer!) : null
    }
    this.container.style.cursor = input.isPanning ? "grabbing" : this.highlight ? "pointer" : ""
    // The dragged node goes before the one under the pointer, and that before the selection. If
    // the result is the anchor of a walk, the selected node is named as well.
    const emphasised = input.dragged ?? this.highlight ?? selection.node
    const second = emphasised !== null && emphasised === anchor ? selected : null
    // Titles fade with the zoom in the graph of all notes: fully there from scale 1, since log2(1)
    // + 1 = 1, and gone at 0.5, where the sum is 0.
    return painter.paint({
      graph,
      camera,
      selection,
      emphasised,
      second,
      frames,
      named: [this.found, second].filter(node => node !== null),
      home: this.home,
      titles: center ? 1 : Math.min(1, Math.max(0, Math.log2(camera.scale) + 1)),
      all: center !== undefined && showAllLocalLabels(graph.nodes.length, camera.scale),
    })
  }

  destroy(): void {
    // Set first, so that nothing below can request another frame.
    this.isDead = true
    // Not during a replay, when only some nodes are there. It also comes before the client stops,
    // since it reads the client's newest positions.
    if (!this.player) this.save()
    this.leave()
    this.client.stop()
    this.observer.disconnect()
    cancelAnimationFrame(this.queued)
    this.input.stop()
    this.painter.destroy()
  }
}
