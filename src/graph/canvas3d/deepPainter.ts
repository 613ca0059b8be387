/** Draws a frame of the deep graph: notes and links below, titles and marks above. */

import { clamp01 } from "#shared/lib/clamp.ts"
import { hexToRgb } from "#shared/lib/theme/hexColor.ts"
import { FocusFade } from "../shared/focusFade.ts"
import {
  GraphOverlay,
  type OverlayFrame,
  type ScreenCircle,
  type ScreenView,
} from "../shared/graphOverlay.ts"
import {
  type GraphPalette,
  graphPaletteDefaults,
  type LinkLooks,
  linkLooks,
  linkOpacity,
} from "../shared/graphPalette.ts"
import type { ScreenPoint } from "../shared/graphTaps.ts"
import { titleClarity } from "../shared/labelPlacement.ts"
import { mixToward } from "../shared/neighbourMotion.ts"
import { nodeRadius, type SceneGraph, type SceneNode } from "../shared/sceneGraph.ts"
import type { DeepCamera } from "./deepCamera.ts"
import { DeepLayer } from "./deepLayer.ts"

/** The places of the notes on the screen, which are computed once for each frame. */
export class ScreenPlaces implements ScreenView {
  width = 0
  height = 0
  /** For each note x, y, radius, and its distance in front of the camera. */
  private data = new Float32Array(4096)
  private fog: readonly [near: number, far: number] = [0, 1]
  private focal = 1

  /**
   * Computes the places. `nodeScale` is a factor for all radii, and `largest` is
   * the largest one in pixels.
   */
  project(
    nodes: readonly SceneNode[],
    camera: DeepCamera,
    nodeScale: number,
    largest: number,
  ): void {
    const { width, height, focal, eye } = camera
    Object.assign(this, { width, height, focal, fog: camera.fog })
    if (this.data.length < 4 * nodes.length) this.data = new Float32Array(8 * nodes.length)
    const { data } = this
    const m = eye.matrixWorldInverse.elements
    for (let i = 0; i < nodes.length; i++) {
      const node = nodes[i]!
      const [x, y, z] = [node.shown[0]!, node.shown[1]!, node.shown[2]!]
      const depth = -(m[2]! * x + m[6]! * y + m[10]! * z + m[14]!)
      data[4 * i + 3] = depth
      if (depth <= 0) continue
      const scale = focal / depth
      data[4 * i] = width / 2 + (m[0]! * x + m[4]! * y + m[8]! * z + m[12]!) * scale
      data[4 * i + 1] = height / 2 - (m[1]! * x + m[5]! * y + m[9]! * z + m[13]!) * scale
      data[4 * i + 2] = Math.min(
        largest,
        nodeRadius(node) * node.size * node.grown * nodeScale * scale,
      )
    }
  }

  circleOf({ index }: SceneNode): ScreenCircle | null {
    const { data } = this
    if (!(data[4 * index + 3]! > 0)) return null
    return { x: data[4 * index]!, y: data[4 * index + 1]!, r: data[4 * index + 2]! }
  }

  isNearby({ index }: SceneNode): boolean {
    const { data, width, height } = this
    if (!(data[4 * index + 3]! > 0)) return false
    const [x, y] = [data[4 * index]!, data[4 * index + 1]!]
    return x > -200 && x < width + 200 && y > -40 && y < height + 40
  }

  /** Whether there is nothing ahead to fly to: of several notes, at most one is visible. */
  isDeserted(count: number): boolean {
    const { data, width, height, fog } = this
    let inSight = 0
    for (let i = 0; i < count && inSight < 2; i++) {
      const [x, y, depth] = [data[4 * i]!, data[4 * i + 1]!, data[4 * i + 3]!]
      if (depth > 0 && depth < fog[1] && x > 0 && x < width && y > 0 && y < height) inSight++
    }
    return inSight < Math.min(count, 2)
  }

  /** How clearly the title of a note is drawn. Distance and fog make it fainter. */
  clarity({ index }: SceneNode): number {
    const depth = this.data[4 * index + 3]!
    if (depth <= 0) return 0
    const [near, far] = this.fog
    const inFog = clamp01((2 * (far - depth)) / (far - near) - 0.5)
    return titleClarity(this.focal / depth) * inFog
  }

  /** The foremost note at the point, or up to `slack` pixels beside it. */
  nodeAt(nodes: readonly SceneNode[], { x, y }: ScreenPoint, slack: number): SceneNode | null {
    const { data, fog } = this
    // Notes that the fog hides can't be hit.
    const farthest = fog[0] + (fog[1] - fog[0]) * 0.95
    let [foremost, least]: [SceneNode | null, number] = [null, farthest]
    for (let i = 0; i < nodes.length; i++) {
      const depth = data[4 * i + 3]!
      if (depth <= 0 || depth >= least) continue
      const [dx, dy, reach] = [data[4 * i]! - x, data[4 * i + 1]! - y, data[4 * i + 2]! + slack]
      if (dx * dx + dy * dy > reach * reach) continue
      foremost = nodes[i]!
      least = depth
    }
    return foremost
  }
}

interface DeepPicture
  extends Omit<OverlayFrame, "palette" | "nodes" | "view" | "clarity" | "home" | "all"> {
  readonly graph: SceneGraph
  readonly camera: DeepCamera
  /** Another note that stays clear while the graph around the emphasised one is dimmed. */
  readonly second: SceneNode | null
  /** The largest radius of a note, in pixels. */
  readonly largest: number
}

export class DeepPainter {
  colorsDirty = true
  linksDirty = true
  /** Whether notes have moved since the last frame. */
  positionsDirty = true
  readonly layer: DeepLayer
  /** The places in the last frame. */
  readonly places = new ScreenPlaces()
  private readonly overlay: GraphOverlay
  private readonly fade = new FocusFade()
  private palette: GraphPalette = graphPaletteDefaults.light
  private links: LinkLooks = linkLooks(this.palette)

  /** Throws if the browser has no WebGL. */
  constructor(container: HTMLElement, overlay: HTMLCanvasElement, onLost: () => void) {
    this.layer = new DeepLayer(container, onLost)
    this.overlay = new GraphOverlay(overlay)
  }

  setTheme(palette: GraphPalette): void {
    this.palette = palette
    this.links = linkLooks(palette)
    this.layer.setGround(hexToRgb(palette.background))
    this.colorsDirty = true
  }

  resize(width: number, height: number): void {
    this.layer.resize(width, height)
    this.overlay.resize(width, height, devicePixelRatio)
  }

  /** Returns whether anything is still fading or growing. */
  paint(picture: DeepPicture): boolean {
    const { graph, camera, emphasised, selection, frames, largest } = picture
    const { nodes, links } = graph
    const grows = this.grow(nodes, frames)
    const fades = this.fade.step(graph, picture, this.linksDirty)
    if (grows || this.positionsDirty || this.linksDirty) this.fillDiscs(nodes)
    if (fades || this.colorsDirty) this.fillLooks(nodes)
    if (fades || this.linksDirty) this.fillLines(graph)
    // From farther away, notes shrink less than the distances between them.
    const nodeScale = 1 / Math.sqrt(camera.scale)
    camera.settle()
    this.layer.draw({
      camera,
      discCount: nodes.length,
      lineCount: links.length,
      nodeScale,
      largest,
      line: { ...this.links.plain, opacity: linkOpacity(camera.scale) },
      lit: emphasised?.index ?? -1,
      litLine: emphasised === selection.node ? this.links.focus : this.links.near,
    })
    this.places.project(nodes, camera, nodeScale, largest)
    const titlesFade = this.overlay.draw({
      ...picture,
      view: this.places,
      clarity: node => this.places.clarity(node),
      palette: this.palette,
      nodes: graph.byWeight,
      home: null,
      all: false,
    })
    return grows || fades || titlesFade
  }

  private grow(nodes: readonly SceneNode[], frames: number): boolean {
    const kept = 0.85 ** frames
    let isGrowing = false
    for (const node of nodes) {
      if (node.grown === 1) continue
      const grown = mixToward(node.grown, 1, kept)
      node.grown = grown > 0.995 ? 1 : grown
      isGrowing = true
    }
    return isGrowing
  }

  private fillDiscs(nodes: readonly SceneNode[]): void {
    const data = this.layer.discs.reserve(nodes.length)
    for (let i = 0; i < nodes.length; i++) {
      const node = nodes[i]!
      data[4 * i] = node.shown[0]!
      data[4 * i + 1] = node.shown[1]!
      data[4 * i + 2] = node.shown[2]!
      data[4 * i + 3] = nodeRadius(node) * node.size * node.grown
    }
    this.layer.discs.send()
    this.positionsDirty = false
  }

  private fillLooks(nodes: readonly SceneNode[]): void {
    const data = this.layer.looks.reserve(nodes.length)
    for (let i = 0; i < nodes.length; i++) {
      const { look, fade } = nodes[i]!
      data[4 * i] = (look.tint >> 16) / 255
      data[4 * i + 1] = ((look.tint >> 8) & 255) / 255
      data[4 * i + 2] = (look.tint & 255) / 255
      data[4 * i + 3] = fade
    }
    this.layer.looks.send()
    this.colorsDirty = false
  }

  private fillLines({ links }: SceneGraph): void {
    const data = this.layer.lines.reserve(links.length)
    for (let i = 0; i < links.length; i++) {
      const { source, target, fade } = links[i]!
      data[4 * i] = source.index
      data[4 * i + 1] = target.index
      data[4 * i + 2] = fade
    }
    this.layer.lines.send()
    this.linksDirty = false
  }

  destroy(): void {
    this.layer.destroy()
  }
}
