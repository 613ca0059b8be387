/** The notes and links that a graph shows, flat or deep, as long as it is open. */
import type { Vector } from "./focusMotion.ts"

export interface SceneNodeLook {
  readonly id: string
  readonly title: string
  /** 0xRRGGBB. */
  readonly tint: number
  /** Drawn as an idea, gold with a rim, whatever the tint. */
  readonly outlined: boolean
}

interface SceneLinkEnds {
  readonly source: string
  readonly target: string
}

export interface SceneData {
  readonly nodes: readonly SceneNodeLook[]
  readonly edges: readonly SceneLinkEnds[]
}

export interface SceneNode {
  readonly id: string
  /** The same as in the layout's lists. */
  index: number
  /** Never changes, and no other node ever has it. */
  readonly serial: number
  look: SceneNodeLook
  readonly near: Set<SceneNode>
  /** Where the layout has it; not a number until it has been placed. */
  readonly place: Vector
  /** How far the selected note has drawn it aside, and how fast it moves there. */
  readonly offset: Vector
  readonly speed: Vector
  /** Where it is drawn. */
  readonly shown: Vector
  /** Times the size that its links give it. */
  size: number
  /** From 0, invisible, to 1. */
  fade: number
  /** From 0 to 1: how far a note that has just come has grown, where notes do. */
  grown: number
}

export interface SceneLink {
  readonly source: SceneNode
  readonly target: SceneNode
  fade: number
}

/** Answers the place of a node that has one already. */
export type PlaceOf = (id: string) => readonly number[] | undefined

/** In units of the graph while one unit is one pixel. */
export const nodeRadius = (node: SceneNode): number =>
  Math.max(8, Math.min(3 * Math.sqrt(node.near.size + 1), 30))

export const isPlaced = ({ place }: SceneNode): boolean => Number.isFinite(place[0])

/** Answers places for new nodes, beside their neighbours or around a layout of this radius. */
export type PlaceNew = (nodes: readonly SceneNode[], radius: number) => readonly Vector[]

const farther = (radius: number, { place }: SceneNode): number =>
  Math.max(radius, Math.hypot(...place))

const linkKey = (a: SceneNode, b: SceneNode): number =>
  Math.min(a.serial, b.serial) * 2 ** 26 + Math.max(a.serial, b.serial)

export class SceneGraph {
  readonly axes: 2 | 3
  nodes: SceneNode[] = []
  links: SceneLink[] = []
  byId = new Map<string, SceneNode>()
  private linksByKey = new Map<number, SceneLink>()
  private readonly placeNew: PlaceNew
  private serials = 0
  private sorted: readonly SceneNode[] | null = null

  constructor(axes: 2 | 3, placeNew: PlaceNew) {
    this.axes = axes
    this.placeNew = placeNew
  }

  /** Those with the most links first. */
  get byWeight(): readonly SceneNode[] {
    this.sorted ??= [...this.nodes].sort((a, b) => b.near.size - a.near.size)
    return this.sorted
  }

  /** Whether the data holds exactly the nodes and links that are there. */
  matches({ nodes, edges }: SceneData): boolean {
    const isLinked = ({ source, target }: SceneLinkEnds) => {
      const [a, b] = [this.byId.get(source), this.byId.get(target)]
      return a && b && this.linksByKey.has(linkKey(a, b))
    }
    return (
      nodes.length === this.nodes.length &&
      edges.length === this.links.length &&
      nodes.every(({ id }) => this.byId.has(id)) &&
      edges.every(isLinked)
    )
  }

  /** Answers how many nodes had no place of their own. */
  append({ nodes, edges }: SceneData, placeOf: PlaceOf = () => undefined): number {
    const { axes, byId } = this
    const vector = (value: number): Vector => Array.from({ length: axes }, () => value)
    for (const look of nodes) {
      if (byId.has(look.id)) continue
      const place = placeOf(look.id)
      const node: SceneNode = {
        id: look.id,
        index: this.nodes.length,
        serial: this.serials++,
        look,
        near: new Set(),
        place: place ? [...place] : vector(Number.NaN),
        offset: vector(0),
        speed: vector(0),
        shown: vector(Number.NaN),
        size: 1,
        fade: 0,
        grown: place ? 1 : 0,
      }
      this.nodes.push(node)
      byId.set(look.id, node)
    }
    for (const edge of edges) {
      const [source, target] = [byId.get(edge.source), byId.get(edge.target)]
      if (source && target) this.link(source, target)
    }
    this.sorted = null
    const unplaced = this.nodes.filter(node => !isPlaced(node))
    this.placeTogether(unplaced)
    return unplaced.length
  }

  /**
   * Each note begins beside a neighbour, and whatever hangs together begins together, the largest
   * first: a layout that has to untangle itself never quite does.
   */
  private placeTogether(nodes: readonly SceneNode[]): void {
    let radius = this.nodes.filter(isPlaced).reduce(farther, 0)
    const placeFrom = (start: readonly SceneNode[]) => {
      for (let wave = start; wave.length > 0; ) {
        this.placeNew(wave, radius).forEach((place, i) => {
          Object.assign(wave[i]!.place, place)
        })
        radius = wave.reduce(farther, radius)
        const next = new Set(wave.flatMap(({ near }) => [...near]))
        wave = [...next].filter(node => !isPlaced(node))
      }
    }
    placeFrom(nodes.filter(({ near }) => [...near].some(isPlaced)))
    const byWeight = [...nodes].sort((a, b) => b.near.size - a.near.size)
    for (const node of byWeight) if (!isPlaced(node)) placeFrom([node])
  }

  private link(source: SceneNode, target: SceneNode, fade = 0): void {
    const key = linkKey(source, target)
    if (source === target || this.linksByKey.has(key)) return
    const link = { source, target, fade }
    this.links.push(link)
    this.linksByKey.set(key, link)
    source.near.add(target)
    target.near.add(source)
  }

  /**
   * Brings nodes and links into line with the data. Answers for each node where it was in the list
   * before, or -1, and how many had no place.
   */
  update(
    data: SceneData,
    placeOf?: PlaceOf,
  ): { readonly keep: Int32Array; readonly placed: number } {
    const wanted = new Set(data.nodes.map(({ id }) => id))
    const kept = this.nodes.filter(({ id }) => wanted.has(id))
    const places = kept.map(({ index }) => index)
    const before = this.linksByKey
    this.nodes = kept
    this.byId = new Map(kept.map(node => [node.id, node]))
    this.links = []
    this.linksByKey = new Map()
    kept.forEach((node, index) => {
      node.index = index
      node.near.clear()
    })
    const placed = this.append(data, placeOf)
    for (const [key, link] of this.linksByKey) link.fade = before.get(key)?.fade ?? 0
    const keep = new Int32Array(this.nodes.length).fill(-1)
    keep.set(places)
    return { keep, placed }
  }

  clear(): void {
    this.update({ nodes: [], edges: [] })
  }
}
