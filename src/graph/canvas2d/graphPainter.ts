/** Draws a frame of the flat graph: notes and links below, titles and marks above. */
import { cssColourToRgb, type Rgb } from "#shared/lib/theme/hexColor.ts"
import { FocusFade } from "../shared/focusFade.ts"
import { GraphOverlay, type OverlayFrame } from "../shared/graphOverlay.ts"
import {
  type GraphPalette,
  graphPaletteDefaults,
  type LinkLooks,
  linkLooks,
  linkOpacity,
} from "../shared/graphPalette.ts"
import { nodeRadius, type SceneGraph, type SceneNode } from "../shared/sceneGraph.ts"
import type { Camera2D } from "./camera2D.ts"
import { GraphLayer } from "./graphLayer.ts"

interface GraphFrame extends Omit<OverlayFrame, "palette" | "view"> {
  readonly graph: SceneGraph
  readonly camera: Camera2D
  /** Another note that stays clear while the graph around the emphasised one is dimmed. */
  readonly second: SceneNode | null
}

const black: Rgb = [0, 0, 0]

export class GraphPainter {
  /** Whether titles, colours or links have changed since the last frame. */
  colorsDirty = true
  linksDirty = true
  private readonly layer: GraphLayer
  private readonly overlay: GraphOverlay
  private readonly fade = new FocusFade()
  private palette: GraphPalette = graphPaletteDefaults.light
  private lines: LinkLooks
  /** The colour of the rim of ideas. */
  private rim = black
  private fill = black

  /** Throws if the browser has no WebGL. */
  constructor(container: HTMLElement, overlay: HTMLCanvasElement, onLost: () => void) {
    this.layer = new GraphLayer(container, onLost)
    this.overlay = new GraphOverlay(overlay)
    this.lines = linkLooks(this.palette)
  }

  /**
   * Reads the colours as the document has them now, so its theme must be switched before this
   * call. The fill is stored with the looks of the discs, hence the flag, while the rim is sent
   * anew with each frame.
   */
  setTheme(palette: GraphPalette): void {
    const style = getComputedStyle(document.documentElement)
    const read = (name: string) => cssColourToRgb(style.getPropertyValue(name).trim())
    this.rim = read("--type-idea-border")
    this.fill = read("--type-idea-node")
    this.palette = palette
    this.lines = linkLooks(palette)
    this.colorsDirty = true
  }

  resize(width: number, height: number): void {
    this.layer.resize(width, height, devicePixelRatio)
    this.overlay.resize(width, height, devicePixelRatio)
  }

  /** Returns whether anything is still fading. */
  paint(frame: GraphFrame): boolean {
    const { graph, camera, emphasised, selection } = frame
    // Comes first, since its answer decides which tables are sent, and it must see linksDirty
    // before fillLines clears it.
    const fades = this.fade.step(graph, frame, this.linksDirty)
    // New links count too, so the first frame writes the sizes, as linksDirty starts out true.
    const hasNewSizes = fades || selection.hasNewSizes || this.linksDirty
    this.fillDiscs(graph, hasNewSizes)
    if (this.colorsDirty) this.fillLooks(graph)
    if (fades || this.linksDirty) this.fillLines(graph)
    this.layer.draw({
      camera,
      discCount: graph.nodes.length,
      lineCount: graph.links.length,
      line: { ...this.lines.plain, opacity: linkOpacity(camera.scale) },
      lit: emphasised?.index ?? -1,
      litLine: emphasised === selection.node ? this.lines.focus : this.lines.near,
      rim: this.rim,
    })
    const titlesFade = this.overlay.draw({
      ...frame,
      view: camera,
      palette: this.palette,
    })
    // Both fades have already taken their step, so the short circuit skips neither.
    return fades || titlesFade
  }

  /** Writes the places of all notes, but their sizes only after a change: most frames only move notes. */
  private fillDiscs({ nodes, shown }: SceneGraph, hasNewSizes: boolean): void {
    const { discs } = this.layer
    discs.reserve(nodes.length)
    // Taken only after reserve, which may have replaced the array.
    const { data } = discs
    for (let i = 0; i < nodes.length; i++) {
      // Positions come as flat pairs: note 3 reads shown[6] and shown[7] and fills data[12] and
      // data[13]. When sizes are skipped, the radius and opacity written earlier stay in the array
      // and are sent again.
      data[4 * i] = shown[2 * i]!
      data[4 * i + 1] = shown[2 * i + 1]!
    }
    if (hasNewSizes) {
      nodes.forEach((node, i) => {
        data[4 * i + 2] = nodeRadius(node) * node.size
        data[4 * i + 3] = node.fade
      })
    }
    discs.send(nodes.length)
  }

  /**
   * An outlined note takes the fill of the theme and a 1 that turns on its rim in the shader.
   * Others unpack their tint, so 0x3366cc becomes 51, 102 and 204, divided by 255 because shaders
   * count colours from 0 to 1.
   */
  private fillLooks({ nodes }: SceneGraph): void {
    const { looks } = this.layer
    looks.reserve(nodes.length)
    nodes.forEach(({ look: { tint, outlined } }, i) => {
      const [red, green, blue] = outlined ? this.fill : [tint >> 16, (tint >> 8) & 255, tint & 255]
      looks.data.set([red! / 255, green! / 255, blue! / 255, Number(outlined)], 4 * i)
    })
    looks.send(nodes.length)
    this.colorsDirty = false
  }

  /**
   * The shader uses both indices as entries in the table of discs, so the index of a node must be
   * its place in graph.nodes. No positions are stored here, so a frame that only moves notes can
   * leave this table alone.
   */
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
    this.linksDirty = false
  }

  destroy(): void {
    this.layer.destroy()
  }
}
