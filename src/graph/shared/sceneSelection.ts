/** The selected notes of an open graph, around which their neighbours gather. */
import { clamp } from "#shared/lib/clamp.ts"
import {
  mixToward,
  nodeStiffness,
  ringPullOffset,
  ringRadius,
  springStep,
  wobble,
} from "./neighbourMotion.ts"
import type { SceneGraph, SceneNode } from "./sceneGraph.ts"
import { advanceBeads, type Bead, makeBeads } from "./selectionMarks.ts"

// What clicks in the graph of all notes do to the selection: the user walks from note to note

export interface SelectionState<Node> {
  /** The note whose neighbours the user is looking at. */
  readonly anchor: Node | null
  readonly selected: Node | null
  /** The neighbours that the user has looked at since the anchor was chosen. */
  readonly seen: ReadonlySet<Node>
}

export type SelectionEvent<Node> =
  /** `near` means that the node is a neighbour of the anchor. */
  | { readonly type: "click"; readonly node: Node; readonly near: boolean }
  | { readonly type: "double"; readonly node: Node }
  | { readonly type: "cancel" }
  /** Selected from outside the graph, for example by a search. */
  | { readonly type: "walk"; readonly node: Node | null }

interface SelectionStep<Node> {
  readonly next: SelectionState<Node>
  /** The node to which the camera moves. */
  readonly fly: Node | null
}

const none: ReadonlySet<never> = new Set()

export const emptySelection: SelectionState<never> = { anchor: null, selected: null, seen: none }

export const nextSelectionState = <Node>(
  state: SelectionState<Node>,
  event: SelectionEvent<Node>,
): SelectionStep<Node> => {
  const { anchor, selected, seen } = state
  if (event.type === "cancel") {
    return { next: { anchor: null, selected: anchor ? selected : null, seen: none }, fly: null }
  }
  const { node } = event
  if (event.type === "double") {
    if (node === anchor) return { next: state, fly: null }
    return { next: { anchor: node, selected: node, seen: none }, fly: node }
  }
  if (event.type === "walk" || !anchor) {
    return { next: { anchor: null, selected: node, seen: none }, fly: node }
  }
  const isNew = event.near && event.node !== anchor && !seen.has(event.node)
  return {
    next: { anchor, selected: node, seen: isNew ? new Set([...seen, event.node]) : seen },
    fly: null,
  }
}

export interface LastTap<Node> {
  readonly node: Node
  readonly time: number
  readonly x: number
  readonly y: number
}

/** Whether a point is near enough to the last tap, since a finger never hits the same point twice. */
export const isAtTap = (last: LastTap<unknown>, x: number, y: number): boolean =>
  Math.hypot(x - last.x, y - last.y) <= 8

export const isDoubleTap = (
  last: LastTap<unknown> | null,
  now: number,
  x: number,
  y: number,
): boolean => last !== null && now - last.time < 500 && isAtTap(last, x, y)

/** The factor for the size of the note in focus. */
export const focusSize = 1.6
const neighbourSize = 1.15

export class SceneSelection {
  state: SelectionState<SceneNode> = emptySelection
  /** The radius of the ring in which the neighbours gather. */
  ring = 0
  beads: readonly Bead[] = []
  /** The neighbours to which beads travel along the links. */
  beadLines: readonly SceneNode[] = []
  /** The nodes that are moving aside or back. */
  private pulled = new Set<SceneNode>()
  private lastStep = 0
  /** Whether any node has changed its size since the last frame. */
  hasNewSizes = false

  /** The note in the middle of the ring: the anchor, or else the selected note. */
  get node(): SceneNode | null {
    return this.state.anchor ?? this.state.selected
  }

  /** Returns whether the user is looking at another note now. */
  select(next: SelectionState<SceneNode>): boolean {
    const { state, node: before } = this
    this.state = next
    const after = this.node
    if (after !== before) {
      for (const node of [before, after]) {
        if (node) for (const moved of [node, ...node.near]) this.pulled.add(moved)
      }
      this.beadLines = after ? [...after.near] : []
      this.beads = makeBeads(this.beadLines.length)
      if (after) this.ring = ringRadius(after.near.size)
    }
    return (
      next.selected !== state.selected || (next.anchor !== null && next.anchor !== state.anchor)
    )
  }

  /** Called after nodes were removed or links have changed. */
  refresh({ byId }: SceneGraph): void {
    this.pulled = new Set([...this.pulled].filter(node => byId.get(node.id) === node))
    const { node } = this
    if (!node) return
    for (const moved of [node, ...this.beadLines, ...node.near]) {
      if (byId.get(moved.id) === moved) this.pulled.add(moved)
    }
    const lines = [...node.near]
    if (
      lines.length === this.beadLines.length &&
      lines.every(near => this.beadLines.includes(near))
    )
      return
    this.beadLines = lines
    this.beads = makeBeads(lines.length)
    this.ring = ringRadius(lines.length)
  }

  /**
   * Computes where every node is drawn. Returns whether anything moves. With an amplitude, the selected
   * note and its neighbours float as long as it is selected.
   */
  focusStep({ places, shown }: SceneGraph, now: number, amplitude: number): boolean {
    const seconds = clamp((now - this.lastStep) / 1000, 0, 0.05)
    this.lastStep = now
    const { node: focus, ring } = this
    let isMoving = false
    this.hasNewSizes = false
    shown.set(places)
    for (const node of this.pulled) {
      const isNear = focus?.near.has(node) ?? false
      const target =
        focus && isNear ? ringPullOffset(focus.place, node.place, ring) : node.offset.map(() => 0)
      const springs = springStep(node.offset, node.speed, target, nodeStiffness(node.id), seconds)
      const size = node === focus ? focusSize : isNear ? neighbourSize : 1
      const grows = Math.abs(node.size - size) > 0.002
      node.size = grows ? mixToward(node.size, size, 0.85 ** (60 * seconds)) : size
      node.offset.forEach((shift, axis) => {
        node.shown[axis]! += shift
      })
      if (grows) this.hasNewSizes = true
      if (springs || grows) isMoving = true
      else if (node !== focus && !isNear) this.pulled.delete(node)
    }
    if (!focus || amplitude === 0) return isMoving
    advanceBeads(this.beads, seconds)
    for (const { id, shown } of [focus, ...focus.near]) {
      wobble(id, now / 1000, amplitude, shown.length).forEach((shift, axis) => {
        shown[axis]! += shift
      })
    }
    return true
  }
}
