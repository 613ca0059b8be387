/** Draws a frame of the deep graph: its notes and links below, titles and marks above. */
import { hexToRgb } from "#shared/lib/cssColorPixel.ts"
import { FocusFade } from "../shared/focusFade.ts"
import { mixToward } from "../shared/focusMotion.ts"
import { GraphOverlay, type OverlayFrame } from "../shared/graphOverlay.ts"
import { type GraphPalette, graphPaletteDefaults } from "../shared/graphPalette.ts"
import { type LinkLooks, linkLooks, linkOpacity } from "../shared/linkLooks.ts"
import { nodeRadius, type SceneGraph, type SceneNode } from "../shared/sceneGraph.ts"
import type { DeepCamera } from "./deepCamera.ts"
import { DeepLayer } from "./deepLayer.ts"
import { ScreenPlaces } from "./screenPlaces.ts"

interface DeepPicture
  extends Omit<OverlayFrame, "palette" | "nodes" | "view" | "clarity" | "home" | "all"> {
  readonly graph: SceneGraph
  readonly camera: DeepCamera
  /** Stays clear beside the one that is looked at. */
  readonly second: SceneNode | null
  /** No note is larger, in pixels. */
  readonly largest: number
}

export class DeepPainter {
  colorsDirty = true
  linksDirty = true
  /** Whether notes are elsewhere than in the last frame. */
  positionsDirty = true
  readonly layer: DeepLayer
  /** As of the last frame. */
  readonly places = new ScreenPlaces()
  private readonly overlay: GraphOverlay
  private readonly fade = new FocusFade()
  private palette: GraphPalette = graphPaletteDefaults.light
  private links: LinkLooks = linkLooks(this.palette)

  /** Fails where there is no WebGL. */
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

  /** Answers whether anything still fades or grows. */
  paint(picture: DeepPicture): boolean {
    const { graph, camera, emphasised, selection, frames, largest } = picture
    const { nodes, links } = graph
    const grows = this.grow(nodes, frames)
    const fades = this.fade.step(graph, picture, this.linksDirty)
    if (grows || this.positionsDirty || this.linksDirty) this.fillDiscs(nodes)
    if (fades || this.colorsDirty) this.fillLooks(nodes)
    if (fades || this.linksDirty) this.fillLines(graph)
    // Notes shrink less than the distance between them.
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
