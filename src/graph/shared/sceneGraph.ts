/** The notes and links of a graph while it is open, whether it is flat or deep. */

/** Positions on two or three axes. */
export type Vector = number[]

export interface SceneNodeLook {
  readonly id: string
  readonly title: string
  /** The colour as 0xRRGGBB. */
  readonly tint: number
  /** The note is an idea: it is drawn in gold with a rim, whatever its tint. */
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
  /** The index in the layout's lists, too. */
  index: number
  /** A number that never changes and that no other node ever gets. */
  readonly serial: number
  look: SceneNodeLook
  readonly near: Set<SceneNode>
  /** The place in the layout, as a part of the graph's `places`. `NaN` until the node has been placed. */
  place: Float32Array
  /** How far the selected note has drawn the node aside. */
  readonly offset: Vector
  /** How fast `offset` changes. */
  readonly speed: Vector
  /** The place where the node is drawn, as a part of the graph's `shown`. */
  shown: Float32Array
  /** A factor for the size that comes from the number of links. */
  size: number
  /** From 0 (invisible) to 1. */
  fade: number
  /** How far a new note has grown, from 0 to 1, in graphs in which notes grow. */
  grown: number
}

interface SceneLink {
  readonly source: SceneNode
  readonly target: SceneNode
  fade: number
}

/** Returns the place of a node that already has one. */
export type PlaceOf = (id: string) => readonly number[] | undefined

export const largestRadius = 30

/** The radius in units of the graph. */
export const nodeRadius = (node: SceneNode): number =>
  Math.max(8, Math.min(3 * Math.sqrt(node.near.size + 1), largestRadius))

export const isPlaced = ({ place }: SceneNode): boolean => Number.isFinite(place[0])

/** Returns places for new nodes, beside their neighbours or around a layout with this radius. */
export type PlaceNew = (nodes: readonly SceneNode[], radius: number) => readonly Vector[]

const farther = (radius: number, { place }: SceneNode): number =>
  Math.max(radius, Math.hypot(...place))

/** Sorts nodes by their links, the most linked first. */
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
   * The places of all nodes, with one number for each axis and some room for more. A single list can be
   * copied, measured and sent quickly.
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

  /** All nodes, the most linked first. */
  get byWeight(): readonly SceneNode[] {
    this.sorted ??= [...this.nodes].sort(byWeight)
    return this.sorted
  }

  /** Whether the graph has exactly the nodes and links of the data. */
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

  /**
   * The part of a list of places that belongs to one node. It can be filled with
   * numbers from another list.
   */
  private partOf(list: Float32Array, index: number, numbers: ArrayLike<number> = []): Float32Array {
    const part = list.subarray(index * this.axes, (index + 1) * this.axes)
    part.set(numbers)
    return part
  }

  /** Makes new lists of places for so many nodes, in the present order of the nodes. */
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
   * Places new notes beside their neighbours, one connected group after the other, the largest first. A
   * layout that begins in a tangle never quite resolves it.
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

  private link(source: SceneNode, target: SceneNode): void {
    const key = linkKey(source, target)
    if (source === target || this.linksByKey.has(key)) return
    const link = { source, target, fade: 0 }
    this.links.push(link)
    this.linksByKey.set(key, link)
    source.near.add(target)
    target.near.add(source)
  }

  /**
   * Adds and removes nodes and links until the graph fits the data. Returns the old
   * index of each node, or -1.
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
