/** Draws a frame of the flat graph: its notes and links below, titles and marks above. */
import { cssColourToRgb, hexToRgb, type Rgb } from "#shared/lib/cssColorPixel.ts"
import { mixToward } from "../shared/focusMotion.ts"
import { type GraphPalette, graphPaletteDefaults } from "../shared/graphPalette.ts"
import { nodeRadius, type SceneGraph, type SceneNode } from "../shared/sceneGraph.ts"
import { GraphLayer, type LineLook } from "./graphLayer.ts"
import { Overlay2D, type OverlayFrame } from "./overlay2D.ts"

/** How clearly notes and links show that have nothing to do with the one that is looked at. */
const dimmed = 0.2

/** From there on links grow fainter, or thousands of them would become one grey plate. */
const crowdedScale = 0.12

export interface GraphFrame extends Omit<OverlayFrame, "palette" | "nodes"> {
  readonly graph: SceneGraph
  /** Stays clear beside the one that is looked at. */
  readonly second: SceneNode | null
}

const black: Rgb = [0, 0, 0]

export class GraphPainter {
  /** Whether titles or colours changed since the last frame, or the links. */
  hasNewLooks = true
  hasNewLinks = true
  private readonly layer: GraphLayer
  private readonly overlay: Overlay2D
  private palette: GraphPalette = graphPaletteDefaults.light
  private lines: { readonly plain: LineLook; readonly near: LineLook; readonly focus: LineLook }
  /** Of ideas. */
  private rim = black
  private fill = black

  /** Fails where there is no WebGL. */
  constructor(container: HTMLElement, overlay: HTMLCanvasElement, onLost: () => void) {
    this.layer = new GraphLayer(container, onLost)
    this.overlay = new Overlay2D(overlay)
    this.lines = lineLooks(this.palette)
  }

  setTheme(palette: GraphPalette): void {
    const style = getComputedStyle(document.documentElement)
    const read = (name: string) => cssColourToRgb(style.getPropertyValue(name).trim())
    this.rim = read("--type-idea-border")
    this.fill = read("--type-idea-node")
    this.palette = palette
    this.lines = lineLooks(palette)
    this.hasNewLooks = true
  }

  resize(width: number, height: number): void {
    this.layer.resize(width, height, devicePixelRatio)
    this.overlay.resize(width, height, devicePixelRatio)
  }

  /** Answers whether anything still fades. */
  paint(frame: GraphFrame): boolean {
    const { graph, camera, emphasised, selection } = frame
    const nodesFade = this.fillDiscs(frame)
    if (this.hasNewLooks) this.fillLooks(graph)
    const linksFade = this.fadeLinks(frame)
    if (linksFade || this.hasNewLinks) this.fillLines(graph)
    this.layer.draw({
      camera,
      discCount: graph.nodes.length,
      lineCount: graph.links.length,
      line: { ...this.lines.plain, opacity: Math.min(1, camera.scale / crowdedScale) },
      lit: emphasised?.index ?? -1,
      litLine: emphasised === selection.node ? this.lines.focus : this.lines.near,
      rim: this.rim,
    })
    const titlesFade = this.overlay.draw({
      ...frame,
      palette: this.palette,
      nodes: graph.byWeight,
    })
    return nodesFade || linksFade || titlesFade
  }

  private fillDiscs({ graph, camera, emphasised, second, frames }: GraphFrame): boolean {
    const { nodes } = graph
    const { discs } = this.layer
    const kept = 0.9 ** frames
    const grow = Math.sqrt(1 / camera.scale)
    discs.reserve(nodes.length)
    const { data } = discs
    let isFading = false
    for (let i = 0; i < nodes.length; i++) {
      const node = nodes[i]!
      const isClear =
        !emphasised || node === emphasised || node === second || emphasised.near.has(node)
      const target = isClear ? 1 : dimmed
      if (node.fade !== target) {
        node.fade = fadeToward(node.fade, target, kept)
        isFading = true
      }
      data[4 * i] = node.shown[0]!
      data[4 * i + 1] = node.shown[1]!
      data[4 * i + 2] = nodeRadius(node) * node.size * grow
      data[4 * i + 3] = node.fade
    }
    discs.send(nodes.length)
    return isFading
  }

  private fadeLinks({ graph, emphasised, frames }: GraphFrame): boolean {
    const kept = 0.9 ** frames
    let isFading = false
    for (const link of graph.links) {
      const isClear = !emphasised || link.source === emphasised || link.target === emphasised
      const target = isClear ? 1 : dimmed
      if (link.fade === target) continue
      link.fade = fadeToward(link.fade, target, kept)
      isFading = true
    }
    return isFading
  }

  private fillLooks({ nodes }: SceneGraph): void {
    const { looks } = this.layer
    looks.reserve(nodes.length)
    nodes.forEach(({ look: { tint, outlined } }, i) => {
      const [red, green, blue] = outlined ? this.fill : [tint >> 16, (tint >> 8) & 255, tint & 255]
      looks.data.set([red! / 255, green! / 255, blue! / 255, Number(outlined)], 4 * i)
    })
    looks.send(nodes.length)
    this.hasNewLooks = false
  }

  private fillLines({ links }: SceneGraph): void {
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
    this.layer.destroy()
  }
}

const fadeToward = (fade: number, target: number, kept: number): number =>
  Math.abs(fade - target) > 0.004 ? mixToward(fade, target, kept) : target

const lineLooks = ({ edge, edgeNear, focus }: GraphPalette) => ({
  plain: { color: hexToRgb(edge), opacity: 1, width: 1 },
  near: { color: hexToRgb(edgeNear), opacity: 1, width: 1 },
  // As fine as the screen can draw.
  focus: { color: hexToRgb(focus), opacity: 0.9, width: 1 / devicePixelRatio },
})
