/** What a graph and its layout worker tell each other. Nodes go by their place in the list. */

export type GraphLayout = "classic" | "brain" | "3d"

export type LayoutWorkerMessage =
  | {
      /** A new list of nodes and links. */
      readonly type: "data"
      /** One more than in the last `data` or `add`; answers carry it back. */
      readonly run: number
      /** For each node its place in the list before, or -1 for one that begins at its position. */
      readonly keep: Int32Array
      /** One number for each axis of each node. */
      readonly positions: Float32Array
      /** The two ends of each link. */
      readonly links: Int32Array
      readonly alpha: number
    }
  | {
      /** Nodes and links that come after those that there are. */
      readonly type: "add"
      readonly run: number
      readonly positions: Float32Array
      readonly links: Int32Array
      readonly alpha: number
    }
  | {
      /** Holds a node where the pointer is. */
      readonly type: "drag"
      readonly index: number
      readonly x: number
      readonly y: number
      readonly z?: number
    }
  | { readonly type: "release"; readonly index: number }
  /** Keeps one node in its place for good. */
  | { readonly type: "pin"; readonly index: number; readonly x: number; readonly y: number }
  | { readonly type: "shape"; readonly layout: GraphLayout; readonly alpha: number }
  | { readonly type: "theta"; readonly theta: number }

export interface LayoutWorkerReply {
  readonly run: number
  readonly positions: Float32Array
  readonly alpha: number
  /** At rest: the last answer until the next message that moves something. */
  readonly done: boolean
}

/** Settings of the force layout. Lengths are in units of the layout. */
export interface ForceParams {
  /** Pull towards the origin, for each unit of distance. */
  readonly centerStrength: number
  /** Divided by the links of the end that has fewer, so that hubs don't tear their notes along. */
  readonly linkStrength: number
  readonly linkDistance: number
  readonly repelStrength: number
  /** From which ratio of size to distance a group of nodes acts as one. */
  readonly theta: number
  /** Nearer nodes repel each other hardly more. */
  readonly distanceMin: number
  readonly collideRadius: number
  /** How much of an overlap goes in one tick. */
  readonly collideStrength: number
  /** What remains of a velocity after a tick. */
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

/** The heat while a node is held, and after nodes came or went. */
export const heldAlpha = 0.3

/** At this heat the layout counts as at rest. */
export const restAlpha = 0.001

/** The share of the way to its target that the heat goes in a tick: from 1 to rest in 300 ticks. */
export const alphaStep = 1 - restAlpha ** (1 / 300)

export const tickInterval = 1000 / 60
