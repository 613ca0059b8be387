/** The notes and links that a graph shows, flat or deep, as long as it is open. */

/** Positions on two or three axes. */
export type Vector = number[]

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
  /** Where the layout has it; not a number until it has been placed. A part of the graph's `places`. */
  place: Float32Array
  /** How far the selected note has drawn it aside, and how fast it moves there. */
  readonly offset: Vector
  readonly speed: Vector
  /** Where it is drawn. A part of the graph's `shown`. */
  shown: Float32Array
  /** Times the size that its links give it. */
  size: number
  /** From 0, invisible, to 1. */
  fade: number
  /** From 0 to 1: how far a note that has just come has grown, where notes do. */
  grown: number
}

interface SceneLink {
  readonly source: SceneNode
  readonly target: SceneNode
  fade: number
}

/** Answers the place of a node that has one already. */
export type PlaceOf = (id: string) => readonly number[] | undefined

export const largestRadius = 30

/** In units of the graph while one unit is one pixel. */
export const nodeRadius = (node: SceneNode): number =>
  Math.max(8, Math.min(3 * Math.sqrt(node.near.size + 1), largestRadius))

export const isPlaced = ({ place }: SceneNode): boolean => Number.isFinite(place[0])

/** Answers places for new nodes, beside their neighbours or around a layout of this radius. */
export type PlaceNew = (nodes: readonly SceneNode[], radius: number) => readonly Vector[]

const farther = (radius: number, { place }: SceneNode): number =>
  Math.max(radius, Math.hypot(...place))

/** Those with the most links first. */
export const byWeight = (a: SceneNode, b: SceneNode): number =>
  b.near.size - a.near.size || a.index - b.index

const linkKey = (a: SceneNode, b: SceneNode): number =>
  Math.min(a.serial, b.serial) * 2 ** 26 + Math.max(a.serial, b.serial)

export class SceneGraph {
  readonly axes: 2 | 3
  nodes: SceneNode[] = []
  links: SceneLink[] = []
  byId = new Map<string, SceneNode>()
  /**
   * The places of all nodes, one number for each axis, and room for more. In one list they are
   * copied, measured and sent in no time.
   */
  places = new Float32Array(0)
  shown = new Float32Array(0)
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
    this.sorted ??= [...this.nodes].sort(byWeight)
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

  /** A node's part of a list of places, which may get its numbers from another list. */
  private partOf(list: Float32Array, index: number, numbers: ArrayLike<number> = []): Float32Array {
    const part = list.subarray(index * this.axes, (index + 1) * this.axes)
    part.set(numbers)
    return part
  }

  /** Makes new lists of places for so many nodes, in the order that the nodes have now. */
  private makeRoom(count: number): void {
    this.places = new Float32Array(count * this.axes).fill(Number.NaN)
    this.shown = this.places.slice()
    for (const node of this.nodes) {
      node.place = this.partOf(this.places, node.index, node.place)
      node.shown = this.partOf(this.shown, node.index, node.shown)
    }
  }

  append({ nodes, edges }: SceneData, placeOf: PlaceOf = () => undefined): void {
    const { axes, byId } = this
    for (const look of nodes) {
      if (byId.has(look.id)) continue
      const index = this.nodes.length
      if (index * axes >= this.places.length) this.makeRoom(Math.ceil(1.5 * index) + nodes.length)
      const known = placeOf(look.id)
      const node: SceneNode = {
        id: look.id,
        index,
        serial: this.serials++,
        look,
        near: new Set(),
        place: this.partOf(this.places, index, known),
        offset: Array.from({ length: axes }, () => 0),
        speed: Array.from({ length: axes }, () => 0),
        shown: this.partOf(this.shown, index),
        size: 1,
        fade: 0,
        grown: known ? 1 : 0,
      }
      this.nodes.push(node)
      byId.set(look.id, node)
    }
    for (const edge of edges) {
      const [source, target] = [byId.get(edge.source), byId.get(edge.target)]
      if (source && target) this.link(source, target)
    }
    this.sorted = null
    this.placeTogether(this.nodes.filter(node => !isPlaced(node)))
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
          wave[i]!.place.set(place)
        })
        radius = wave.reduce(farther, radius)
        const next = new Set(wave.flatMap(({ near }) => [...near]))
        wave = [...next].filter(node => !isPlaced(node))
      }
    }
    placeFrom(nodes.filter(({ near }) => [...near].some(isPlaced)))
    for (const node of [...nodes].sort(byWeight)) if (!isPlaced(node)) placeFrom([node])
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
   * before, or -1.
   */
  update(data: SceneData, placeOf?: PlaceOf): Int32Array {
    const wanted = new Set(data.nodes.map(({ id }) => id))
    const kept = this.nodes.filter(({ id }) => wanted.has(id))
    const places = kept.map(({ index }) => index)
    const before = this.linksByKey
    const haveGone = kept.length < this.nodes.length
    this.nodes = kept
    this.byId = new Map(kept.map(node => [node.id, node]))
    this.links = []
    this.linksByKey = new Map()
    kept.forEach((node, index) => {
      node.index = index
      node.near.clear()
    })
    if (haveGone) this.makeRoom(data.nodes.length)
    this.append(data, placeOf)
    for (const [key, link] of this.linksByKey) link.fade = before.get(key)?.fade ?? 0
    const keep = new Int32Array(this.nodes.length).fill(-1)
    keep.set(places)
    return keep
  }
}
