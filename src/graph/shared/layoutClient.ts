import type {
  GraphLayout,
  LayoutWorkerMessage,
  LayoutWorkerReply,
} from "../layout/layoutMessages.ts"
import type { SceneGraph, SceneNode } from "./sceneGraph.ts"

interface LayoutClientOptions {
  /** The name of the worker in the browser's tools. */
  readonly name: string
  readonly layout: GraphLayout
  /** Called after every tick. */
  readonly onReply: (done: boolean) => void
}

/** The connection to a graph's layout worker. Buffers that were sent can't be used any more. */
export class LayoutClient {
  /**
   * The newest positions that haven't been drawn yet. Drawing takes them away. Nodes that were just
   * added may be missing at the end.
   */
  latest: Float32Array | null = null
  /** 0 while the layout rests. */
  heat = 0
  /** Whether positions have arrived since the layout was chosen. */
  hasMoved = false
  private run = 0
  /**
   * Answers to older runs belong to another list of nodes and are dropped. Adding nodes only makes the
   * list longer, so those answers still count.
   */
  private firstRun = 0
  private readonly worker: Worker

  constructor({ name, layout, onReply }: LayoutClientOptions) {
    this.worker = new Worker(new URL("../layout/layoutWorker.ts", import.meta.url), {
      type: "module",
      name,
    })
    this.worker.onmessage = ({ data }: MessageEvent<LayoutWorkerReply>) => {
      if (data.run < this.firstRun) return
      this.latest = data.positions
      this.heat = data.done ? 0 : data.alpha
      this.hasMoved = true
      onReply(data.done)
    }
    this.worker.onerror = ({ message }) => console.error("[graph] layout worker", message)
    this.shape(layout, 0)
  }

  private send(message: LayoutWorkerMessage): void {
    const lists = message.type === "data" || message.type === "add" ? message : null
    this.worker.postMessage(message, lists ? [lists.positions.buffer, lists.links.buffer] : [])
  }

  shape(layout: GraphLayout, alpha: number): void {
    this.send({ type: "shape", layout, alpha })
  }

  /**
   * Sends all nodes and links. `keep` holds the old index of each node that the layout knows. The
   * others begin at their own places, or at those in `positions`.
   */
  replace(graph: SceneGraph, keep: Int32Array, alpha: number, positions = packPlaces(graph)) {
    this.latest = null
    this.firstRun = ++this.run
    this.send({ type: "data", run: this.run, keep, positions, links: packLinks(graph), alpha })
  }

  /** Sends the nodes and links from these indexes on. */
  add(graph: SceneGraph, firstNode: number, firstLink: number, alpha: number): void {
    const positions = packPlaces(graph, firstNode)
    const links = packLinks(graph, firstLink)
    this.send({ type: "add", run: ++this.run, positions, links, alpha })
  }

  drag({ index, place: [x = 0, y = 0, z] }: SceneNode): void {
    this.send({ type: "drag", index, x, y, ...(z !== undefined && { z }) })
  }

  release({ index }: SceneNode): void {
    this.send({ type: "release", index })
  }

  /** Holds the node at the origin. */
  pin({ index }: SceneNode): void {
    this.send({ type: "pin", index, x: 0, y: 0 })
  }

  theta(theta: number): void {
    this.send({ type: "theta", theta })
  }

  stop(): void {
    this.worker.terminate()
  }
}

/** Copies the places into a buffer that can be sent away. */
export const packPlaces = ({ places, nodes, axes }: SceneGraph, from = 0): Float32Array =>
  places.slice(from * axes, nodes.length * axes)

const packLinks = ({ links }: SceneGraph, from = 0): Int32Array => {
  const packed = new Int32Array(2 * (links.length - from))
  for (let i = from; i < links.length; i++) {
    packed[2 * (i - from)] = links[i]!.source.index
    packed[2 * (i - from) + 1] = links[i]!.target.index
  }
  return packed
}
