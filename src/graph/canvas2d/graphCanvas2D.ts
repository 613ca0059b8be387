/** The flat graph: of all notes in one of two shapes, or of what surrounds one note. */
import type { GraphPace } from "#core/navigation/notes/viewPreferences.ts"
import { translate } from "#model/i18n/translate.ts"
import { cssColourToRgb, type Rgb } from "#shared/lib/cssColorPixel.ts"
import { heldAlpha } from "../layout/forceParams.ts"
import { mixToward } from "../shared/focusMotion.ts"
import type { GraphCanvas, GraphCanvasHooks } from "../shared/graphCanvas.ts"
import { type GraphPalette, graphPaletteDefaults } from "../shared/graphPalette.ts"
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
  nodeRadius,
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
import { GraphLayer } from "./graphLayer.ts"
import { Overlay2D, screenRadius } from "./overlay2D.ts"
import { PointerInput2D } from "./pointerInput2D.ts"

export type FlatLayout = "classic" | "brain"

const idleFrames = 60
/** Of what has nothing to do with the note that is looked at. */
const dimmed = 0.2
/** In pixels, by which a pointer may miss a node. */
const slack = 3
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

const placeFlat: PlaceNew = (nodes, radius) => {
  const neighbours = nodes.map(({ near }) =>
    [...near].filter(isPlaced).map(({ place: [x = 0, y = 0] }) => ({ x, y })),
  )
  return placeNewNodes(neighbours, radius).map(({ x, y }) => [x, y])
}

export class GraphCanvas2D implements GraphCanvas {
  readonly container: HTMLElement
  readonly hooks: GraphCanvasHooks
  readonly camera = new Camera2D()
  readonly selection = new SceneSelection()
  private readonly graph = new SceneGraph(2, placeFlat)
  private readonly layer: GraphLayer
  private readonly overlay: Overlay2D
  private readonly input: PointerInput2D
  private readonly client: LayoutClient
  private readonly observer: ResizeObserver
  private readonly center: string | undefined
  private readonly slot: HandoffSlot | undefined
  private layout: FlatLayout
  private arrival: GraphHandoff | null
  private data: SceneData | null = null
  private morph: Morph | null = null
  private player: GrowthPlayer | null = null
  private palette: GraphPalette = graphPaletteDefaults.light
  private rim: Rgb = [0, 0, 0]
  private ideaFill: Rgb = [0, 0, 0]
  private highlight: SceneNode | null = null
  /** Found by a search: named as long as nothing else is. */
  private found: SceneNode | null = null
  /** What the tables of the layer don't know yet. */
  private hasNewLooks = true
  private hasNewLinks = true
  private idle = 0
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
    this.layer = new GraphLayer(container, () =>
      hooks.onError(translate("sigmaCanvas.graphicsAccelerationIsUnavailableReopenThisView")),
    )
    this.arrival = takeHandoff(this.slot)
    this.overlay = new Overlay2D(overlay)
    this.client = new LayoutClient({
      name: "graph-layout",
      layout,
      onReply: done => {
        if (done && !this.player) this.save()
        this.changed()
      },
    })
    this.input = new PointerInput2D(this)
    this.observer = new ResizeObserver(() => this.resize())
    this.observer.observe(container)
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

  private readonly isShown = (node: SceneNode): boolean => this.graph.byId.get(node.id) === node

  // Data

  setData(data: SceneData): void {
    const isFirst = this.data === null
    this.data = data
    for (const look of data.nodes) {
      this.player?.looks.set(look.id, look)
      const node = this.graph.byId.get(look.id)
      if (node) node.look = look
    }
    this.hasNewLooks = true
    this.changed()
    // The data are shown once the growth has been replayed.
    if (this.player || this.graph.matches(data)) return
    const { keep } = this.graph.update(data, isFirst ? this.firstPlaces() : undefined)
    this.afterUpdate(keep)
    this.client.replace(this.graph, keep, isFirst ? 1 : heldAlpha)
    this.pinHome()
    this.camera.isFitting = true
    if (isFirst && this.arrival) this.arrive(this.arrival)
    this.arrival = null
  }

  /** Where nodes begin: where they were last, or where another graph has just shown them. */
  private firstPlaces(): PlaceOf {
    const { arrival } = this
    const saved = this.center === undefined ? this.savedPlaces() : getLocalLayout(this.center)
    return id => {
      if (id === this.center) return [0, 0]
      const point = saved?.get(id) ?? arrival?.positions.get(id)
      return point && [point.x, point.y]
    }
  }

  private savedPlaces(): ReadonlyMap<string, SavedPoint> {
    const { positions } = loadGraphPositions(this.layout)
    return positions.size > 0 ? positions : loadGraphPositions("classic").positions
  }

  /** Whatever remembers a node must not hold on to those that went. */
  private afterUpdate(keep: Int32Array): void {
    const { isShown, selection } = this
    this.hasNewLinks = true
    this.morph?.renumber(this.graph.nodes, keep)
    this.input.forget(isShown)
    this.camera.forget(isShown)
    if (this.highlight && !isShown(this.highlight)) this.highlight = null
    if (this.found && !isShown(this.found)) this.found = null
    const { anchor, selected, seen } = selection.state
    if (anchor && !isShown(anchor)) this.walk({ type: "cancel" }, true)
    else if ([...seen].some(node => !isShown(node))) {
      this.apply({ anchor, selected, seen: new Set([...seen].filter(isShown)) }, null, true)
    }
    if (selected && !isShown(selected)) this.select(null)
    selection.refresh(this.graph)
  }

  private pinHome(): void {
    if (this.home) this.client.pin(this.home)
  }

  // Layouts

  setLayout(layout: FlatLayout): void {
    if (layout === this.layout) return
    this.stop()
    this.input.drop()
    this.save()
    this.layout = layout
    this.client.hasMoved = false
    const { nodes } = this.graph
    if (nodes.length === 0) {
      this.client.shape(layout, 0)
      return
    }
    const saved = loadGraphPositions(layout)
    const from = packPlaces(nodes)
    const to = from.slice()
    const keep = Int32Array.from(nodes, ({ id, index }) => {
      const point = saved.positions.get(id)
      if (!point) return index
      to[2 * index] = point.x
      to[2 * index + 1] = point.y
      return -1
    })
    const unknown = keep.filter(old => old >= 0).length
    this.morph = new Morph(from, to, 2, performance.now())
    if (unknown === nodes.length) this.client.shape(layout, 1)
    else {
      this.client.shape(layout, 0)
      const alpha = unknown > 0 ? Math.max(heldAlpha, saved.alpha) : saved.alpha
      this.client.replace(this.graph, keep, alpha, to.slice())
    }
    this.camera.fitAgain()
    this.changed()
  }

  /** From where the deep graph left them, the nodes go to their places in this one. */
  private arrive({ positions, selected, anchor, seen }: GraphHandoff): void {
    const { nodes, byId } = this.graph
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
    const next = {
      anchor: anchored,
      selected: find(selected),
      seen: new Set(anchored ? seen.map(find).filter(node => node !== null) : []),
    }
    if (next.anchor || next.selected) this.apply(next, null, true)
  }

  /** Where the layout has the nodes, which may not have been drawn yet. */
  private save(): void {
    const { nodes } = this.graph
    if (nodes.length === 0 || !this.client.hasMoved) return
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
    if (!slot || nodes.length === 0 || camera.width === 0) return
    const { anchor, selected, seen } = this.selection.state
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
    const keep = this.graph.update({ nodes: [], edges: [] }).keep
    this.morph = null
    this.afterUpdate(keep)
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
    this.reveal(this.player.plan.order.length)
    this.finish()
  }

  private reveal(count: number): void {
    const { nodes, links } = this.graph
    const [firstNode, firstLink] = [nodes.length, links.length]
    if (!this.player || count <= firstNode) return
    this.graph.append(this.player.stretch(firstNode, count))
    this.hasNewLinks = this.hasNewLooks = true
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

  private finish(): void {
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
      this.selection.state = { ...this.selection.state, selected: null }
    }
    this.select(node)
  }

  /** Of a local graph: the note that is open beside it. */
  mark(id: string | null): void {
    const node = id === this.center ? null : (this.graph.byId.get(id ?? "") ?? null)
    if (node !== this.selection.state.selected) this.select(node)
  }

  focus(id: string | null): void {
    this.found = this.graph.byId.get(id ?? "") ?? null
    if (this.found) this.camera.flyTo(this.found, Math.max(this.camera.scale, 0.8))
    this.changed()
  }

  private select(node: SceneNode | null): void {
    const { anchor, selected } = this.selection.state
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
    this.camera.takeOver()
    node.place[0] = x - node.offset[0]!
    node.place[1] = y - node.offset[1]!
    this.client.drag(node)
  }

  letGo(node: SceneNode): void {
    if (node === this.home) this.pinHome()
    else this.client.release(node)
  }

  // Drawing

  setTheme(palette: GraphPalette): void {
    const style = getComputedStyle(document.documentElement)
    const read = (name: string) => cssColourToRgb(style.getPropertyValue(name).trim())
    this.rim = read("--type-idea-border")
    this.ideaFill = read("--type-idea-node")
    this.palette = palette
    this.hasNewLooks = true
    this.changed()
  }

  /** Wakes the drawing, which sleeps while nothing moves. */
  changed(): void {
    this.idle = 0
    if (this.queued === 0 && !this.isDead)
      this.queued = requestAnimationFrame(now => this.frame(now))
  }

  private resize(): void {
    const { clientWidth: width, clientHeight: height } = this.container
    if (width === 0 || height === 0) return
    this.camera.resize(width, height)
    this.layer.resize(width, height, devicePixelRatio)
    this.overlay.resize(width, height, devicePixelRatio)
    this.changed()
  }

  private frame(now: number): void {
    const { camera, selection, graph, input } = this
    this.queued = 0
    if (this.isDead || this.idle > idleFrames || camera.width === 0) return
    const frames = Math.min(3, Math.max(0, (now - this.lastFrame) * 0.06))
    this.lastFrame = now
    this.advance(now)
    this.takePositions()
    const isMorphing = this.morph !== null
    if (this.morph && !this.morph.step(graph.nodes, now, input.dragged)) this.morph = null
    const floats = selection.step(graph.nodes, now, this.isGlobal ? wobbleReach / camera.scale : 0)
    const flies = camera.step(graph.nodes, frames, input.isPanning)
    const fades = this.draw(frames)
    if (!this.isReady && graph.nodes.length > 0) {
      this.isReady = true
      this.hooks.onReady()
    }
    const isMoving = isMorphing || floats || flies || fades || this.player !== null
    this.idle = isMoving ? 0 : this.idle + 1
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
      if (node === dragged) continue
      node.place[0] = latest[2 * node.index]!
      node.place[1] = latest[2 * node.index + 1]!
    }
  }

  /** Answers whether anything still fades. */
  private draw(frames: number): boolean {
    const { camera, selection, graph, input, layer, palette, center } = this
    const { anchor, selected } = selection.state
    if (!input.dragged) {
      const isOver = input.pointer !== null && !input.isPanning
      this.highlight = isOver ? this.nodeAt(input.pointer!) : null
    }
    this.container.style.cursor = input.isPanning ? "grabbing" : this.highlight ? "pointer" : ""
    const emphasised = input.dragged ?? this.highlight ?? selection.node
    const second = emphasised !== null && emphasised === anchor ? selected : null
    const fades = this.fillTables(emphasised, second, frames)
    const isFocus = emphasised !== null && emphasised === selection.node
    layer.draw({
      camera,
      discCount: graph.nodes.length,
      lineCount: graph.links.length,
      line: { color: hexToRgb(palette.edge), opacity: 1, width: 1 },
      lit: emphasised?.index ?? -1,
      litLine: isFocus
        ? { color: hexToRgb(palette.focus), opacity: 0.9, width: 1 / devicePixelRatio }
        : { color: hexToRgb(palette.edgeNear), opacity: 1, width: 1 },
      rim: this.rim,
    })
    this.overlay.draw({
      camera,
      selection,
      palette,
      nodes: graph.byWeight,
      emphasised,
      named: [this.found, second].filter(node => node !== null),
      home: this.home,
      titles: center ? 1 : Math.min(1, Math.max(0, Math.log2(camera.scale) + 1)),
      all: center !== undefined && showAllLocalLabels(graph.nodes.length, camera.scale),
    })
    return fades
  }

  private fillTables(
    emphasised: SceneNode | null,
    second: SceneNode | null,
    frames: number,
  ): boolean {
    const { graph, layer, camera } = this
    const { nodes, links } = graph
    let fades = false
    const kept = 0.9 ** frames
    const fade = (item: { fade: number }, isClear: boolean) => {
      const target = isClear ? 1 : dimmed
      if (item.fade === target) return
      fades = true
      item.fade = Math.abs(item.fade - target) > 0.004 ? mixToward(item.fade, target, kept) : target
    }
    layer.discs.reserve(nodes.length)
    const { data: discs } = layer.discs
    const grow = Math.sqrt(1 / camera.scale)
    nodes.forEach((node, i) => {
      fade(node, !emphasised || node === emphasised || node === second || emphasised.near.has(node))
      discs[4 * i] = node.shown[0]!
      discs[4 * i + 1] = node.shown[1]!
      discs[4 * i + 2] = nodeRadius(node) * node.size * grow
      discs[4 * i + 3] = node.fade
    })
    layer.discs.send(nodes.length)
    if (this.hasNewLooks) this.sendLooks()
    let linksFade = this.hasNewLinks
    for (const link of links) {
      const before = link.fade
      fade(link, !emphasised || link.source === emphasised || link.target === emphasised)
      linksFade ||= link.fade !== before
    }
    if (linksFade) this.sendLinks()
    return fades
  }

  private sendLooks(): void {
    const { nodes } = this.graph
    const { looks } = this.layer
    looks.reserve(nodes.length)
    nodes.forEach(({ look: { tint, outlined } }, i) => {
      const [red, green, blue] = outlined
        ? this.ideaFill
        : [tint >> 16, (tint >> 8) & 255, tint & 255]
      looks.data.set([red! / 255, green! / 255, blue! / 255, Number(outlined)], 4 * i)
    })
    looks.send(nodes.length)
    this.hasNewLooks = false
  }

  private sendLinks(): void {
    const { links } = this.graph
    const { lines } = this.layer
    lines.reserve(links.length)
    const { data } = lines
    links.forEach(({ source, target, fade }, i) => {
      data[4 * i] = source.index
      data[4 * i + 1] = target.index
      data[4 * i + 2] = fade
    })
    lines.send(links.length)
    this.hasNewLinks = false
  }

  destroy(): void {
    this.isDead = true
    if (!this.player) this.save()
    this.leave()
    this.client.stop()
    this.observer.disconnect()
    cancelAnimationFrame(this.queued)
    this.input.stop()
    this.layer.destroy()
  }
}

const hexToRgb = (hex: string): Rgb => {
  const value = Number.parseInt(hex.slice(1), 16)
  return [value >> 16, (value >> 8) & 255, value & 255]
}
