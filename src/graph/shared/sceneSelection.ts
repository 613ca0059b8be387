/** Which notes of an open graph are selected, and how their neighbours gather around them. */
import { clamp } from "#shared/lib/clamp.ts"
import { advanceBeads, type Bead, makeBeads } from "./focusMarks.ts"
import {
  mixToward,
  nodeStiffness,
  ringPullOffset,
  ringRadius,
  springStep,
  wobble,
} from "./focusMotion.ts"
import type { SceneGraph, SceneNode } from "./sceneGraph.ts"
import { emptySelection, type SelectionState } from "./selectionState.ts"

/** Times their usual size. */
export const focusSize = 1.6
const neighbourSize = 1.15

export class SceneSelection {
  state: SelectionState<SceneNode> = emptySelection
  /** The radius at which the neighbours gather. */
  ring = 0
  beads: readonly Bead[] = []
  /** The neighbours that the beads travel to. */
  beadLines: readonly SceneNode[] = []
  /** Nodes that move aside, or back. */
  private pulled = new Set<SceneNode>()
  private lastStep = 0
  /** Whether any has another size than in the last frame. */
  hasNewSizes = false

  /** The note in the middle: the anchor or else the selected one. */
  get node(): SceneNode | null {
    return this.state.anchor ?? this.state.selected
  }

  /** Answers whether the user is looking at something else now. */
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

  /** After notes went or links changed. */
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
   * Works out where every node is drawn, and answers whether anything moves. With an amplitude the
   * selected note and its neighbours float, which goes on as long as there is one.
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
