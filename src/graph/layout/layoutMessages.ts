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
