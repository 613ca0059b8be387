/** What clicks in the global graph do to its selection: a walk from note to note. */

export interface SelectionState<Node> {
  /** The note around which the user looks about. */
  readonly anchor: Node | null
  readonly selected: Node | null
  /** Neighbours of the anchor that were looked at since it was anchored. */
  readonly seen: ReadonlySet<Node>
}

export type SelectionEvent<Node> =
  /** `near`: the node is a neighbour of the anchor. */
  | { readonly type: "click"; readonly node: Node; readonly near: boolean }
  | { readonly type: "double"; readonly node: Node }
  | { readonly type: "cancel" }
  /** Selected from outside, as by the search. */
  | { readonly type: "walk"; readonly node: Node | null }

interface SelectionStep<Node> {
  readonly next: SelectionState<Node>
  /** The node that the camera goes to. */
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

/** A finger doesn't hit the same point twice. */
export const isAtTap = (last: LastTap<unknown>, x: number, y: number): boolean =>
  Math.hypot(x - last.x, y - last.y) <= 8

export const isDoubleTap = (
  last: LastTap<unknown> | null,
  now: number,
  x: number,
  y: number,
): boolean => last !== null && now - last.time < 500 && isAtTap(last, x, y)
