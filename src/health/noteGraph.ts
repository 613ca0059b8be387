/** The links between notes, by the notes' places in a list. */
export class NoteGraph {
  readonly out: Set<number>[]
  readonly in: Set<number>[]
  /** Distinct links, each direction by itself. */
  edges = 0

  constructor(size: number) {
    this.out = Array.from({ length: size }, () => new Set<number>())
    this.in = Array.from({ length: size }, () => new Set<number>())
  }

  add(source: number, target: number): void {
    if (source === target || this.out[source]!.has(target)) return
    this.out[source]!.add(target)
    this.in[target]!.add(source)
    this.edges++
  }

  neighbourCount(node: number): number {
    let count = this.out[node]!.size
    for (const source of this.in[node]!) if (!this.out[node]!.has(source)) count++
    return count
  }

  /** In the order in which a search from each node is done with it. */
  private finishingOrder(): number[] {
    const visited = new Uint8Array(this.out.length)
    const order: number[] = []
    for (let start = 0; start < this.out.length; start++) {
      if (visited[start]) continue
      visited[start] = 1
      const stack = [{ node: start, targets: this.out[start]!.values() }]
      while (stack.length) {
        const { node, targets } = stack.at(-1)!
        const { done, value: next } = targets.next()
        if (done) {
          order.push(node)
          stack.pop()
        } else if (!visited[next]) {
          visited[next] = 1
          stack.push({ node: next, targets: this.out[next]!.values() })
        }
      }
    }
    return order
  }

  /** How many of the counted notes lie in the largest group whose notes all lead to each other. */
  reachableContentCount(isCounted: (node: number) => boolean): number {
    const visited = new Uint8Array(this.out.length)
    let best = { size: 0, counted: 0 }
    for (const start of this.finishingOrder().reverse()) {
      if (visited[start]) continue
      visited[start] = 1
      const stack = [start]
      const found = { size: 0, counted: 0 }
      for (let node = stack.pop(); node !== undefined; node = stack.pop()) {
        found.size++
        if (isCounted(node)) found.counted++
        for (const source of this.in[node]!) {
          if (visited[source]) continue
          visited[source] = 1
          stack.push(source)
        }
      }
      const isBetter =
        found.size > best.size || (found.size === best.size && found.counted > best.counted)
      if (isBetter) best = found
    }
    return best.counted
  }
}
