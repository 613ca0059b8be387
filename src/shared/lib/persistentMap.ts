import { hashText } from "./hashText.ts"

/**
 * An immutable map with text keys. A change copies only the path to the entry, so that editing one
 * of 50,000 blocks costs about a microsecond, and two versions can be compared in the time of their
 * difference. Iteration follows the hash of the keys, not the order of insertion.
 */

/** Marks the nodes that an editor made itself and may therefore change in place. */
type Owner = { readonly editor: true }

interface Leaf<V> {
  readonly hash: number
  readonly key: string
  value: V
  /** Further keys with the same hash. */
  next: Leaf<V> | null
  owner: Owner | null
}

interface Branch<V> {
  /** One bit per occupied slot; `slots` holds only those, in order. */
  bits: number
  slots: Node<V>[]
  owner: Owner | null
}

type Node<V> = Leaf<V> | Branch<V>

const isBranch = <V>(node: Node<V>): node is Branch<V> => "bits" in node

const hashOf = (key: string): number => {
  const hash = hashText(key)
  return (hash ^ (hash >>> 15)) >>> 0
}

const bitCount = (bits: number): number => {
  let n = bits - ((bits >>> 1) & 0x55555555)
  n = (n & 0x33333333) + ((n >>> 2) & 0x33333333)
  return Math.imul((n + (n >>> 4)) & 0x0f0f0f0f, 0x01010101) >>> 24
}

const bitAt = (hash: number, shift: number): number => 1 << ((hash >>> shift) & 31)
const slotIndex = (bits: number, bit: number): number => bitCount(bits & (bit - 1))

const findLeaf = <V>(root: Node<V> | null, key: string, hash = hashOf(key)): Leaf<V> | null => {
  if (!root) return null
  let node = root
  for (let shift = 0; isBranch(node); shift += 5) {
    const bit = bitAt(hash, shift)
    if (!(node.bits & bit)) return null
    node = node.slots[slotIndex(node.bits, bit)]!
  }
  for (let leaf: Leaf<V> | null = node; leaf; leaf = leaf.next) if (leaf.key === key) return leaf
  return null
}

/** Puts two leaves with different hashes under new branches, down to where the hashes part. */
const joinLeaves = <V>(a: Leaf<V>, b: Leaf<V>, shift: number, owner: Owner | null): Branch<V> => {
  const bitA = bitAt(a.hash, shift)
  const bitB = bitAt(b.hash, shift)
  if (bitA === bitB) return { bits: bitA, slots: [joinLeaves(a, b, shift + 5, owner)], owner }
  const aFirst = bitA >>> 0 < bitB >>> 0
  return { bits: bitA | bitB, slots: aFirst ? [a, b] : [b, a], owner }
}

const setInChain = <V>(chain: Leaf<V>, key: string, value: V, owner: Owner | null): Leaf<V> => {
  const rest: Leaf<V>[] = []
  for (let leaf: Leaf<V> | null = chain; leaf; leaf = leaf.next) {
    if (leaf.key !== key) rest.push(leaf)
  }
  let next: Leaf<V> | null = null
  for (const leaf of rest) next = { ...leaf, next, owner }
  return { hash: chain.hash, key, value, next, owner }
}

const setNode = <V>(
  node: Node<V>,
  hash: number,
  key: string,
  value: V,
  shift: number,
  owner: Owner | null,
): Node<V> => {
  if (!isBranch(node)) {
    if (node.hash === hash) return setInChain(node, key, value, owner)
    return joinLeaves(node, { hash, key, value, next: null, owner }, shift, owner)
  }
  const bit = bitAt(hash, shift)
  const index = slotIndex(node.bits, bit)
  const branch =
    owner && node.owner === owner ? node : { bits: node.bits, slots: node.slots.slice(), owner }
  if (node.bits & bit) {
    branch.slots[index] = setNode(node.slots[index]!, hash, key, value, shift + 5, owner)
  } else {
    branch.slots.splice(index, 0, { hash, key, value, next: null, owner })
    branch.bits |= bit
  }
  return branch
}

/** Expects a key that is in the node. */
const deleteNode = <V>(
  node: Node<V>,
  hash: number,
  key: string,
  shift: number,
  owner: Owner | null,
): Node<V> | null => {
  if (!isBranch(node)) {
    let rest: Leaf<V> | null = null
    for (let leaf: Leaf<V> | null = node; leaf; leaf = leaf.next) {
      if (leaf.key !== key) rest = { ...leaf, next: rest, owner }
    }
    return rest
  }
  const bit = bitAt(hash, shift)
  const index = slotIndex(node.bits, bit)
  const child = deleteNode(node.slots[index]!, hash, key, shift + 5, owner)
  if (!child && node.slots.length === 1) return null
  const slots = node.slots.slice()
  if (child) slots[index] = child
  else slots.splice(index, 1)
  // A branch with one leaf is that leaf, so that equal maps have the same shape.
  if (slots.length === 1 && !isBranch(slots[0]!)) return slots[0]!
  return { bits: child ? node.bits : node.bits & ~bit, slots, owner }
}

function* leavesOf<V>(root: Node<V> | null): Generator<Leaf<V>> {
  // One generator with a list of its own: one for each branch takes six times as long.
  const waiting = root ? [root] : []
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    if (isBranch(node)) for (let i = node.slots.length; i--; ) waiting.push(node.slots[i]!)
    else for (let leaf: Leaf<V> | null = node; leaf; leaf = leaf.next) yield leaf
  }
}

const visitLeaves = <V>(node: Node<V>, visit: (leaf: Leaf<V>) => void): void => {
  if (isBranch(node)) for (const slot of node.slots) visitLeaves(slot, visit)
  else for (let leaf: Leaf<V> | null = node; leaf; leaf = leaf.next) visit(leaf)
}

export class PersistentMap<V> implements ReadonlyMap<string, V> {
  readonly size: number
  /** Private to this file. */
  readonly root: Node<V> | null

  private constructor(root: Node<V> | null, size: number) {
    this.root = root
    this.size = size
  }

  private static readonly none = new PersistentMap<never>(null, 0)

  static empty<V>(): PersistentMap<V> {
    return PersistentMap.none as unknown as PersistentMap<V>
  }

  static from<V>(entries: Iterable<readonly [string, V]>): PersistentMap<V> {
    const editor = PersistentMap.empty<V>().edit()
    for (const [key, value] of entries) editor.set(key, value)
    return editor.finish()
  }

  /** Private to this file. */
  static of<V>(root: Node<V> | null, size: number): PersistentMap<V> {
    return size === 0 ? PersistentMap.empty() : new PersistentMap(root, size)
  }

  get(key: string): V | undefined {
    return findLeaf(this.root, key)?.value
  }

  has(key: string): boolean {
    return findLeaf(this.root, key) !== null
  }

  /** Returns the very same map if the key already has this value. */
  set(key: string, value: V): PersistentMap<V> {
    const hash = hashOf(key)
    const old = findLeaf(this.root, key, hash)
    if (old && Object.is(old.value, value)) return this
    const root = this.root
      ? setNode(this.root, hash, key, value, 0, null)
      : { hash, key, value, next: null, owner: null }
    return new PersistentMap<V>(root, old ? this.size : this.size + 1)
  }

  delete(key: string): PersistentMap<V> {
    if (!this.root || !this.has(key)) return this
    return PersistentMap.of(deleteNode(this.root, hashOf(key), key, 0, null), this.size - 1)
  }

  /** An editor for many changes at once. The map itself stays as it is. */
  edit(): MapEditor<V> {
    return new MapEditor(this)
  }

  forEach(visit: (value: V, key: string, map: ReadonlyMap<string, V>) => void): void {
    if (this.root) visitLeaves(this.root, leaf => visit(leaf.value, leaf.key, this))
  }

  *entries(): MapIterator<[string, V]> {
    for (const leaf of leavesOf(this.root)) yield [leaf.key, leaf.value]
  }

  *keys(): MapIterator<string> {
    for (const leaf of leavesOf(this.root)) yield leaf.key
  }

  *values(): MapIterator<V> {
    for (const leaf of leavesOf(this.root)) yield leaf.value
  }

  [Symbol.iterator](): MapIterator<[string, V]> {
    return this.entries()
  }
}

/** A copy of a map that can be changed. `finish` returns it as a new map. */
export class MapEditor<V> implements ReadonlyMap<string, V> {
  private base: PersistentMap<V>
  private root: Node<V> | null
  private count: number
  private owner: Owner = { editor: true }

  constructor(base: PersistentMap<V>) {
    this.base = base
    this.root = base.root
    this.count = base.size
  }

  get size(): number {
    return this.count
  }

  get(key: string): V | undefined {
    return findLeaf(this.root, key)?.value
  }

  has(key: string): boolean {
    return findLeaf(this.root, key) !== null
  }

  set(key: string, value: V): this {
    const hash = hashOf(key)
    const old = findLeaf(this.root, key, hash)
    if (old && Object.is(old.value, value)) return this
    if (old?.owner === this.owner) {
      old.value = value
      return this
    }
    this.root = this.root
      ? setNode(this.root, hash, key, value, 0, this.owner)
      : { hash, key, value, next: null, owner: this.owner }
    if (!old) this.count++
    return this
  }

  delete(key: string): boolean {
    if (!this.root || !this.has(key)) return false
    this.root = deleteNode(this.root, hashOf(key), key, 0, this.owner)
    this.count--
    return true
  }

  /** The map as it is now, or the old map if nothing has changed. The editor can still be used. */
  finish(): PersistentMap<V> {
    if (this.root === this.base.root) return this.base
    this.owner = { editor: true }
    this.base = PersistentMap.of(this.root, this.count)
    return this.base
  }

  forEach(visit: (value: V, key: string, map: ReadonlyMap<string, V>) => void): void {
    this.finish().forEach(visit)
  }

  entries(): MapIterator<[string, V]> {
    return this.finish().entries()
  }

  keys(): MapIterator<string> {
    return this.finish().keys()
  }

  values(): MapIterator<V> {
    return this.finish().values()
  }

  [Symbol.iterator](): MapIterator<[string, V]> {
    return this.entries()
  }
}

/**
 * Calls `visit` for every key whose value is not the same in both maps; an absent value is
 * undefined. What the two versions share is passed over.
 */
export const diffMaps = <V>(
  before: PersistentMap<V>,
  after: PersistentMap<V>,
  visit: (key: string, before: V | undefined, after: V | undefined) => void,
): void => {
  const compare = (a: Node<V> | null, b: Node<V> | null): void => {
    if (a === b) return
    if (a && b && isBranch(a) && isBranch(b)) {
      for (let rest = a.bits | b.bits; rest; rest &= rest - 1) {
        const bit = rest & -rest
        compare(
          a.bits & bit ? a.slots[slotIndex(a.bits, bit)]! : null,
          b.bits & bit ? b.slots[slotIndex(b.bits, bit)]! : null,
        )
      }
      return
    }
    if (!a) {
      visitLeaves(b!, ({ key, value }) => visit(key, undefined, value))
      return
    }
    // One side is a chain of leaves or empty, so the keys are compared one by one.
    const old = new Map<string, V>()
    visitLeaves(a, leaf => old.set(leaf.key, leaf.value))
    if (b) {
      visitLeaves(b, leaf => {
        const value = old.get(leaf.key)
        const known = old.delete(leaf.key)
        if (!known || !Object.is(value, leaf.value)) visit(leaf.key, value, leaf.value)
      })
    }
    for (const [key, value] of old) visit(key, value, undefined)
  }
  compare(before.root, after.root)
}
