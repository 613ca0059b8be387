/**
 * A quadtree or octree for many-body repulsion (Barnes-Hut): nodes gathered in cells that halve in
 * every direction, so that a group far away acts as one.
 */

/** Cells aren't divided more often than this. Nodes at the same place share a leaf. */
const deepest = 48

/** How many cells there may be for each node, by the number of axes. */
const cellsPerNode = { 2: 4, 3: 6 } as const

export class ChargeTree {
  readonly axes: 2 | 3
  /**
   * The cells in the order in which they are visited. Each has its centre, its charge in nodes, and the
   * squared distance from which it acts as a single node (-1 for a leaf, which always does).
   */
  cells = new Float64Array(0)
  count = 0
  /** The index of the cell after this one and all cells inside it. */
  behind = new Int32Array(0)
  /** The first node of a leaf, or -1. */
  leaf = new Int32Array(0)
  /** The next node in the same leaf, or -1. */
  chain = new Int32Array(0)
  /** The nodes in the order of the tree. Neighbours then read the same cells one after the other. */
  order = new Int32Array(0)

  private capacity = 0
  private child = new Int32Array(0)
  /** The first node of a leaf, or -1 for other cells. */
  private cellPoint = new Int32Array(0)
  private centre = new Float64Array(0)
  /** How many nodes each cell holds. */
  private cellValue = new Float64Array(0)
  private stack = new Int32Array(0)
  /** The width of each cell on the stack. */
  private stackSize = new Float64Array(0)

  constructor(axes: 2 | 3) {
    this.axes = axes
  }

  /** Makes room for so many nodes. */
  reserve(nodes: number): void {
    const { axes } = this
    const capacity = cellsPerNode[axes] * nodes + 64
    this.capacity = capacity
    this.cells = new Float64Array(capacity * (axes + 2))
    this.behind = new Int32Array(capacity)
    this.leaf = new Int32Array(capacity)
    this.chain = new Int32Array(nodes)
    this.order = new Int32Array(nodes)
    this.child = new Int32Array(capacity << axes)
    this.cellPoint = new Int32Array(capacity)
    this.centre = new Float64Array(capacity * axes)
    this.cellValue = new Float64Array(capacity)
    const depth = (deepest + 2) << axes
    this.stack = new Int32Array(depth)
    this.stackSize = new Float64Array(depth)
  }

  build(at: readonly Float64Array[], nodes: number, theta: number): void {
    const corner = [Infinity, Infinity, Infinity]
    let side = 1e-9
    for (let axis = 0; axis < this.axes; axis++) {
      const places = at[axis]!
      let [low, high] = [Infinity, -Infinity]
      for (let i = 0; i < nodes; i++) {
        const place = places[i]!
        if (place < low) low = place
        if (place > high) high = place
      }
      corner[axis] = low
      side = Math.max(side, high - low)
    }
    // Slightly larger, so that the outermost node also lies inside.
    side *= 1.0000001
    const cells = this.insertAll(at, nodes, corner, side)
    this.weigh(at, cells)
    this.lineUp(side, theta)
  }

  private newCell(cell: number, node: number): void {
    const { axes, child, cellPoint } = this
    for (let slot = cell << axes; slot < (cell + 1) << axes; slot++) child[slot] = -1
    cellPoint[cell] = node
  }

  /** Puts all nodes into cells, and returns the number of cells. The cells inside a cell come after it. */
  private insertAll(
    at: readonly Float64Array[],
    nodes: number,
    corner: readonly number[],
    side: number,
  ): number {
    const { axes, child, cellPoint, chain, capacity } = this
    const [x, y, z = x] = at as [Float64Array, Float64Array, Float64Array?]
    const isFlat = axes === 2
    let cells = 1
    this.newCell(0, 0)
    chain[0] = -1
    for (let i = 1; i < nodes; i++) {
      const [px, py, pz] = [x[i]!, y[i]!, z[i]!]
      let [left, top, front] = corner as [number, number, number]
      let half = side / 2
      for (let cell = 0, level = 0; ; level++, half /= 2) {
        const other = cellPoint[cell]!
        if (other >= 0) {
          const [ox, oy, oz] = [x[other]!, y[other]!, z[other]!]
          const isSame = ox === px && oy === py && (isFlat || oz === pz)
          if (isSame || level > deepest || cells >= capacity - 2) {
            chain[i] = other
            cellPoint[cell] = i
            break
          }
          const inner = cells++
          this.newCell(inner, other)
          cellPoint[cell] = -1
          let slot = (ox >= left + half ? 1 : 0) | (oy >= top + half ? 2 : 0)
          if (!isFlat && oz >= front + half) slot |= 4
          child[(cell << axes) + slot] = inner
        }
        let slot = 0
        if (px >= left + half) {
          slot = 1
          left += half
        }
        if (py >= top + half) {
          slot |= 2
          top += half
        }
        if (!isFlat && pz >= front + half) {
          slot |= 4
          front += half
        }
        const next = child[(cell << axes) + slot]!
        if (next < 0) {
          const leaf = cells++
          this.newCell(leaf, i)
          chain[i] = -1
          child[(cell << axes) + slot] = leaf
          break
        }
        cell = next
      }
    }
    return cells
  }

  /** Computes how many nodes each cell holds and their average place, beginning with the innermost cells. */
  private weigh(at: readonly Float64Array[], cells: number): void {
    const { axes, child, cellPoint, chain, centre, cellValue } = this
    for (let cell = cells - 1; cell >= 0; cell--) {
      const node = cellPoint[cell]!
      let sum = 0
      if (node >= 0) {
        for (let i = node; i >= 0; i = chain[i]!) sum++
        for (let axis = 0; axis < axes; axis++) centre[cell * axes + axis] = at[axis]![node]!
      } else {
        let [x, y, z] = [0, 0, 0]
        for (let slot = cell << axes; slot < (cell + 1) << axes; slot++) {
          const inner = child[slot]!
          if (inner < 0) continue
          const share = cellValue[inner]!
          sum += share
          x += centre[inner * axes]! * share
          y += centre[inner * axes + 1]! * share
          if (axes === 3) z += centre[inner * axes + 2]! * share
        }
        centre[cell * axes] = x / sum
        centre[cell * axes + 1] = y / sum
        if (axes === 3) centre[cell * axes + 2] = z / sum
      }
      cellValue[cell] = sum
    }
  }

  /** Arranges the cells in the order of a visit, which then needs no stack and reads memory in order. */
  private lineUp(side: number, theta: number): void {
    const { axes, child, cellPoint, chain, centre, cellValue, stack, stackSize } = this
    const { cells, behind, leaf, order } = this
    const size = axes + 2
    let [top, count, ordered] = [0, 0, 0]
    stack[top] = 0
    stackSize[top++] = side
    while (top > 0) {
      const cell = stack[--top]!
      // The complement of a cell's index on the stack marks the end of its branch.
      if (cell < 0) {
        behind[~cell] = count
        continue
      }
      const width = stackSize[top]!
      const to = count++
      const node = cellPoint[cell]!
      for (let axis = 0; axis < axes; axis++) cells[to * size + axis] = centre[cell * axes + axis]!
      cells[to * size + axes] = cellValue[cell]!
      leaf[to] = node
      if (node >= 0) {
        cells[to * size + axes + 1] = -1
        behind[to] = count
        for (let i = node; i >= 0; i = chain[i]!) order[ordered++] = i
        continue
      }
      cells[to * size + axes + 1] = (width * width) / (theta * theta)
      stack[top++] = ~to
      for (let slot = ((cell + 1) << axes) - 1; slot >= cell << axes; slot--) {
        const inner = child[slot]!
        if (inner < 0) continue
        stack[top] = inner
        stackSize[top++] = width / 2
      }
    }
    this.count = count
  }
}
