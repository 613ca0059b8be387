/**
 * The parts that the flat and the deep graph have in common: notes and links, replaying the growth,
 * walking from note to note, and drawing only while something moves.
 */
import type { GraphPace } from "#core/navigation/notes/viewPreferences.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { mediaQuery, prefersReducedMotion } from "#shared/lib/platform.ts"
import { type GraphLayout, heldAlpha } from "../layout/layoutMessages.ts"
import type { GraphPalette } from "./graphPalette.ts"
import { type GrowthPlan, GrowthPlayer } from "./growth.ts"
import { LayoutClient, packPlaces } from "./layoutClient.ts"
import { Morph } from "./morph.ts"
import type { SavedPoint } from "./savedPositions.ts"
import type { Vector } from "./sceneGraph.ts"
import {
  type PlaceNew,
  type PlaceOf,
  type SceneData,
  SceneGraph,
  type SceneNode,
} from "./sceneGraph.ts"
import {
  nextSelectionState,
  SceneSelection,
  type SelectionEvent,
  type SelectionState,
} from "./sceneSelection.ts"
import type { GraphCanvas, GraphCanvasHooks } from "./useGraphCanvas.tsx"
import { type FlatView, type GraphHandoff, type HandoffSlot, takeHandoff } from "./viewHandover.ts"

const idleFrames = 60

interface SceneCamera {
  readonly width: number
  readonly height: number
  /** How many pixels a unit of the graph takes at the point that the camera looks at. */
  readonly scale: number
  /** The next fit jumps there instead of gliding. */
  snap: boolean
  resize(width: number, height: number): void
  /** Shows all notes, until the user moves the view. */
  fitAgain(): void
  flyTo(node: SceneNode, scale: number): void
  forget(isThere: (node: SceneNode) => boolean): void
}

interface ScenePainter {
  /** Whether titles, colours or links have changed since the last frame. */
  colorsDirty: boolean
  linksDirty: boolean
  setTheme(palette: GraphPalette): void
  resize(width: number, height: number): void
}

interface SceneInput {
  readonly dragged: SceneNode | null
  forget(isThere: (node: SceneNode) => boolean): void
}

export interface FrameTime {
  readonly now: number
  /** The time since the last frame, in sixtieths of a second. */
  readonly frames: number
  /** The user has asked for less motion, so everything arrives at once. */
  readonly isCalm: boolean
}

interface GraphSceneOptions {
  readonly container: HTMLElement
  readonly hooks: GraphCanvasHooks
  readonly layout: GraphLayout
  readonly placeNew: PlaceNew
  readonly slot?: HandoffSlot | undefined
}

export abstract class GraphScene implements GraphCanvas {
  readonly container: HTMLElement
  readonly hooks: GraphCanvasHooks
  readonly selection = new SceneSelection()
  abstract readonly camera: SceneCamera
  protected abstract readonly painter: ScenePainter
  protected abstract readonly input: SceneInput
  protected readonly graph: SceneGraph
  protected readonly client: LayoutClient
  protected readonly slot: HandoffSlot | undefined
  /** The state of the graph that this graph replaces, until the first notes are here. */
  protected arrival: GraphHandoff | null
  protected data: SceneData | null = null
  protected morph: Morph | null = null
  protected player: GrowthPlayer | null = null
  /** The note under the pointer. */
  protected highlight: SceneNode | null = null
  /** A note found by a search. It has its title as long as no other note is emphasised. */
  found: SceneNode | null = null
  private readonly observer: ResizeObserver
  private readonly listeners = new AbortController()
  private idle = 0
  private queued = 0
  private lastFrame = 0
  /** The new size waits for the next frame, since a canvas whose size changes is blank until it is drawn. */
  private hasNewSize = false
  private isReady = false
  private isDead = false

  constructor({ container, hooks, layout, placeNew, slot }: GraphSceneOptions) {
    const axes = layout === "3d" ? 3 : 2
    this.container = container
    this.hooks = hooks
    this.slot = slot
    this.arrival = takeHandoff(slot)
    this.graph = new SceneGraph(axes, placeNew)
    this.client = new LayoutClient({
      name: axes === 3 ? "graph-layout-3d" : "graph-layout",
      layout,
      onReply: done => {
        if (done && !this.player) this.save()
        this.changed()
      },
    })
    this.observer = new ResizeObserver(() => {
      this.hasNewSize = true
      this.changed()
    })
    this.observer.observe(container)
    this.followDensity()
  }

  /** Notices when the window moves to a screen with another density of pixels. */
  private followDensity(): void {
    const density = mediaQuery(`(resolution: ${devicePixelRatio}dppx)`)
    const draw = () => {
      this.hasNewSize = true
      this.changed()
      this.followDensity()
    }
    density?.addEventListener("change", draw, { once: true, signal: this.listeners.signal })
  }

  /** Whether this is the graph of all notes, and not of one note's surroundings. */
  get isGlobal(): boolean {
    return true
  }

  protected readonly isShown = (node: SceneNode): boolean => this.graph.byId.get(node.id) === node

  // Data

  /** New data wait while the growth is replayed. */
  protected get isBusy(): boolean {
    return this.player !== null
  }

  setData(data: SceneData): void {
    const isFirst = this.data === null
    this.data = data
    for (const look of data.nodes) {
      this.player?.looks.set(look.id, look)
      const node = this.graph.byId.get(look.id)
      if (node) node.look = look
    }
    this.painter.colorsDirty = true
    this.changed()
    if (this.isBusy || this.graph.matches(data)) return
    const keep = this.graph.update(data, isFirst ? this.firstPlaces() : undefined)
    this.afterUpdate(keep)
    this.client.replace(this.graph, keep, isFirst ? 1 : heldAlpha)
    this.afterReplace()
    if (isFirst && this.arrival) this.arrive(this.arrival)
    this.arrival = null
  }

  /** Where nodes begin: at their last places, or where another graph has just shown them. */
  protected abstract firstPlaces(): PlaceOf

  protected afterReplace(): void {}

  /** Removes nodes that are gone from everything that remembers nodes. */
  private afterUpdate(keep: Int32Array): void {
    const { isShown, selection } = this
    this.painter.linksDirty = true
    this.morph?.renumber(this.graph.nodes, keep)
    this.input.forget(isShown)
    this.camera.forget(isShown)
    if (this.highlight && !isShown(this.highlight)) this.highlight = null
    if (this.found && !isShown(this.found)) this.found = null
    const { anchor, selected, seen } = selection.state
    if (anchor && !isShown(anchor)) this.pinEvent({ type: "cancel" }, true)
    else if ([...seen].some(node => !isShown(node))) {
      this.apply({ anchor, selected, seen: new Set([...seen].filter(isShown)) }, null, true)
    }
    if (selected && !isShown(selected)) this.select(null)
    // In a local graph the marked note doesn't gather its neighbours.
    if (this.isGlobal) selection.refresh(this.graph)
  }

  // Places

  /** The places that the layout has computed. They may not have been drawn yet. */
  protected settledPlaces(): ArrayLike<number> {
    return this.client.latest ?? this.morph?.to ?? packPlaces(this.graph)
  }

  protected save(): void {
    const { nodes, axes } = this.graph
    if (nodes.length === 0 || !this.client.hasMoved) return
    const places = this.settledPlaces()
    this.store(
      nodes.map(({ id, index }) => {
        const [x, y, z] = [0, 1, 2].map(axis => places[index * axes + axis]!)
        return [id, axes === 3 ? { x: x!, y: y!, z: z! } : { x: x!, y: y! }] as const
      }),
    )
  }

  protected abstract store(entries: readonly (readonly [id: string, point: SavedPoint])[]): void

  /** Turns a place of this graph into one on the plane with y downward, and the other way round. */
  protected abstract mirror(place: Iterable<number>): Vector

  protected startMorph(from: ArrayLike<number>, to: ArrayLike<number>): void {
    this.morph = new Morph(from, to, this.graph.axes, performance.now())
  }

  /** Takes over from another graph. The nodes move from their places there to those in this graph. */
  protected arrive({ positions, selected, anchor, seen }: GraphHandoff): void {
    const { nodes, links, byId, axes } = this.graph
    const to = packPlaces(this.graph)
    const from = to.slice()
    for (const node of nodes) {
      const point = positions.get(node.id)
      if (point) from.set(this.mirror([point.x, point.y]), axes * node.index)
      node.fade = node.grown = 1
    }
    for (const link of links) link.fade = 1
    this.startMorph(from, to)
    const find = (id: string | null) => byId.get(id ?? "") ?? null
    const anchored = find(anchor)
    const next = {
      anchor: anchored,
      selected: find(selected),
      seen: new Set(anchored ? seen.map(find).filter(node => node !== null) : []),
    }
    if (next.anchor || next.selected) this.apply(next, null, true)
  }

  /** Hands the state over to the graph that replaces this one. */
  protected leave(view: FlatView): void {
    const { nodes } = this.graph
    if (!this.slot || nodes.length === 0 || this.camera.width === 0) return
    const { anchor, selected, seen } = this.selection.state
    const drawn = nodes.filter(({ shown }) => shown.every(Number.isFinite))
    this.slot.current = {
      positions: new Map(
        drawn.map(({ id, shown }) => {
          const [x = 0, y = 0] = this.mirror(shown)
          return [id, { x, y }]
        }),
      ),
      view,
      selected: selected?.id ?? null,
      anchor: anchor?.id ?? null,
      seen: [...seen].map(({ id }) => id),
    }
  }

  // Growth

  play(plan: GrowthPlan, pace: GraphPace): void {
    if (!this.data || plan.order.length === 0) return
    if (this.selection.node) this.select(null)
    this.morph = null
    this.afterUpdate(this.graph.update({ nodes: [], edges: [] }))
    this.player = new GrowthPlayer(plan, pace, this.data.nodes, performance.now())
    this.camera.fitAgain()
    this.camera.snap = true
    this.reveal(1)
    this.changed()
  }

  setPace(pace: GraphPace): void {
    if (this.player) this.player.pace = pace
  }

  showAll(): void {
    this.camera.fitAgain()
    this.changed()
  }

  stop(): void {
    if (!this.player) return
    this.reveal(this.player.plan.order.length)
    this.finish()
  }

  protected reveal(count: number): void {
    const { nodes, links } = this.graph
    const [firstNode, firstLink] = [nodes.length, links.length]
    if (!this.player || count <= firstNode) return
    this.graph.append(this.player.stretch(firstNode, count))
    this.painter.linksDirty = this.painter.colorsDirty = true
    if (firstNode > 0) this.client.add(this.graph, firstNode, firstLink, heldAlpha)
    else this.client.replace(this.graph, new Int32Array(count).fill(-1), heldAlpha)
  }

  private advance(now: number): void {
    const { player, graph, hooks } = this
    if (!player) return
    this.reveal(player.advance(now))
    const progress = player.progress(graph.nodes.length, graph.links.length, now)
    if (progress) hooks.onProgress(progress)
    if (graph.nodes.length === player.plan.order.length) this.finish()
  }

  protected finish(): void {
    this.player = null
    this.hooks.onProgress(null)
    this.hooks.onPlayEnd()
    if (this.data) this.setData(this.data)
  }

  // Selection

  selectNode(id: string): void {
    const node = this.graph.byId.get(id)
    if (!node) return
    // Asking for the same note again means going there again.
    if (node === this.selection.state.selected) {
      this.selection.state = { ...this.selection.state, selected: null }
    }
    this.select(node)
  }

  focus(id: string | null): void {
    this.found = this.graph.byId.get(id ?? "") ?? null
    if (this.found) this.camera.flyTo(this.found, Math.max(this.camera.scale, 0.8))
    this.changed()
  }

  protected select(node: SceneNode | null): void {
    const { anchor, selected } = this.selection.state
    if (node !== selected || anchor) this.pinEvent({ type: "walk", node })
  }

  /** Changes the selection. If `isQuiet`, the camera stays and nobody is told. */
  pinEvent(event: SelectionEvent<SceneNode>, isQuiet = false): void {
    const { next, fly } = nextSelectionState(this.selection.state, event)
    this.apply(next, fly, isQuiet)
  }

  private apply(next: SelectionState<SceneNode>, fly: SceneNode | null, isQuiet: boolean): void {
    const { camera, selection, hooks } = this
    const isNews = selection.select(next)
    this.changed()
    if (isQuiet) return
    // The ring of neighbours then takes two thirds of the screen.
    if (fly) camera.flyTo(fly, Math.min(camera.width, camera.height) / 3 / selection.ring)
    if (isNews) hooks.onSelect(next.selected?.id ?? null)
  }

  /** The notes that have their titles, and the note around which everything else is dimmed. */
  protected lookedAt() {
    const { anchor, selected } = this.selection.state
    const emphasised = this.input.dragged ?? this.highlight ?? this.selection.node
    const walked = emphasised !== null && emphasised === anchor ? selected : null
    const named = [this.found, walked].filter(node => node !== null)
    return { emphasised, second: named[0] ?? null, named }
  }

  // Drawing

  setTheme(palette: GraphPalette): void {
    this.painter.setTheme(palette)
    this.changed()
  }

  /** Asks for a new frame. Drawing stops while nothing moves. */
  changed(): void {
    this.idle = 0
    this.queue()
  }

  private queue(): void {
    if (this.queued === 0 && !this.isDead)
      this.queued = requestAnimationFrame(now => this.frame(now))
  }

  drawNow(): void {
    cancelAnimationFrame(this.queued)
    this.frame(performance.now())
  }

  protected resize(): void {
    const { clientWidth: width, clientHeight: height } = this.container
    if (width > 0 && height > 0) {
      this.camera.resize(width, height)
      this.painter.resize(width, height)
    }
    this.hasNewSize = false
  }

  private frame(now: number): void {
    this.queued = 0
    if (this.hasNewSize) this.resize()
    if (this.isDead || this.idle > idleFrames || this.camera.width === 0) return
    const isCalm = prefersReducedMotion()
    const frames = isCalm ? 100 : clamp((now - this.lastFrame) * 0.06, 0, 3)
    this.lastFrame = now
    this.advance(now)
    const isMoving = this.draw({ now, frames, isCalm })
    if (!this.isReady && this.graph.nodes.length > 0) {
      this.isReady = true
      this.hooks.onReady()
    }
    this.idle = isMoving || this.player ? 0 : this.idle + 1
    this.queue()
  }

  /** Moves everything one step on and draws it. Returns whether anything is still moving. */
  protected abstract draw(time: FrameTime): boolean

  /**
   * Moves the nodes on, if they are on their way between two layouts. Returns whether they were.
   */
  protected tween({ now, isCalm }: FrameTime): boolean {
    const { morph, graph, input } = this
    if (!morph) return false
    if (!morph.step(graph.nodes, isCalm ? Infinity : now, input.dragged)) this.morph = null
    return true
  }

  destroy(): void {
    this.isDead = true
    if (!this.player) this.save()
    this.client.stop()
    this.observer.disconnect()
    this.listeners.abort()
    cancelAnimationFrame(this.queued)
  }
}
