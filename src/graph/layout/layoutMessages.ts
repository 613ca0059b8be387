/** The messages between a graph and its layout worker. Nodes are named by their index in the list. */

export type GraphLayout = "classic" | "brain" | "3d"

export type LayoutWorkerMessage =
  | {
      /** A new list of nodes and links. */
      readonly type: "data"
      /** One more than in the last `data` or `add` message. Answers contain it. */
      readonly run: number
      /** For each node its index in the old list, or -1 for a new one, which begins at its position. */
      readonly keep: Int32Array
      /** The positions of all nodes, with one number for each axis. */
      readonly positions: Float32Array
      /** The two ends of each link. */
      readonly links: Int32Array
      readonly alpha: number
    }
  | {
      /** Adds nodes and links after the existing ones. */
      readonly type: "add"
      readonly run: number
      readonly positions: Float32Array
      readonly links: Int32Array
      readonly alpha: number
    }
  | {
      /** Holds a node at the pointer. */
      readonly type: "drag"
      readonly index: number
      readonly x: number
      readonly y: number
      readonly z?: number
    }
  | { readonly type: "release"; readonly index: number }
  /** Holds one node at its place for good. */
  | { readonly type: "pin"; readonly index: number; readonly x: number; readonly y: number }
  | { readonly type: "shape"; readonly layout: GraphLayout; readonly alpha: number }
  | { readonly type: "theta"; readonly theta: number }

export interface LayoutWorkerReply {
  readonly run: number
  readonly positions: Float32Array
  readonly alpha: number
  /** Whether the layout rests. No further answer comes until a message moves something. */
  readonly done: boolean
}

/** Settings of the force layout. Lengths are in units of the layout. */
export interface ForceParams {
  /** The pull towards the origin, for each unit of distance. */
  readonly centerStrength: number
  /**
   * The strength of a link, divided by the number of links of its less linked end. Otherwise large hubs
   * would drag their notes along.
   */
  readonly linkStrength: number
  readonly linkDistance: number
  readonly repelStrength: number
  /** A group of nodes acts as one if its size divided by its distance is smaller than this. */
  readonly theta: number
  /** Nodes nearer than this repel each other hardly more strongly. */
  readonly distanceMin: number
  readonly collideRadius: number
  /** The part of an overlap that is removed in one tick. */
  readonly collideStrength: number
  /** The part of a velocity that remains after a tick. */
  readonly velocityDecay: number
}

export const defaultForceParams: ForceParams = {
  centerStrength: 0.1,
  linkStrength: 1,
  linkDistance: 250,
  repelStrength: 1000,
  theta: 0.9,
  distanceMin: 30,
  collideRadius: 60,
  collideStrength: 0.5,
  velocityDecay: 0.6,
}

/** The heat while a node is held, and after nodes were added or removed. */
export const heldAlpha = 0.3

/** At this heat the layout counts as at rest. */
export const restAlpha = 0.001

/** The share by which the heat approaches its target in each tick. It takes 300 ticks from 1 to rest. */
export const alphaStep = 1 - restAlpha ** (1 / 300)

export const tickInterval = 1000 / 60
