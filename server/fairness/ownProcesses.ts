/** The threads and processes in which the server runs some of its own files. */
import { fork } from "node:child_process"
import { fileURLToPath } from "node:url"
import { getHeapStatistics } from "node:v8"
import { Worker } from "node:worker_threads"
import type { Store } from "../store/openStore.ts"
import { whileRunning } from "./crashes.ts"
import { inRoom, memoryFor, NeedsMemory } from "./memoryBudget.ts"

const isSource = import.meta.url.endsWith(".ts")

/** The server's sources are TypeScript, for which each thread has to start a loader. */
const loading = (file: string) => `import("tsx/esm/api").then(({ register }) => {
  register()
  return import(${JSON.stringify(file)})
})`

/** The build puts all files into one folder. */
const builtFile = (file: URL): URL =>
  new URL(file.pathname.split("/").at(-1)!.replace(/ts$/, "js"), import.meta.url)

/** No thread may take more than the server itself. By default that is half of a small machine's memory. */
const mostMegabytes = Math.min(1024, Math.round(getHeapStatistics().heap_size_limit / 1024 ** 2))

/**
 * Runs a file of the server in a thread, so that other requests are answered meanwhile. `file` must be
 * listed in `scripts/buildServer.mjs`.
 */
export const startThread = (file: URL, workerData: unknown): Worker => {
  const options = { workerData, resourceLimits: { maxOldGenerationSizeMb: mostMegabytes } }
  return isSource
    ? new Worker(loading(file.href), { ...options, eval: true })
    : new Worker(builtFile(file), options)
}

/** Thrown if a process took more memory than it may. */
export class OutOfMemory extends Error {
  override name = "OutOfMemory"
}

/**
 * Runs a file of the server in a process of its own, for what others have made. A thread that takes too
 * much memory can end the whole server, a process only itself. The promise rejects when the process has ended.
 */
const startProcess = (file: URL, heapMegabytes: number) => {
  const child = fork(fileURLToPath(isSource ? file : builtFile(file)), {
    serialization: "advanced",
    execArgv: [`--max-old-space-size=${heapMegabytes}`, ...(isSource ? ["--import", "tsx"] : [])],
    // Without memory, V8 would write pages into the server's log.
    stdio: ["ignore", "inherit", "ignore", "ipc"],
  })
  const ended = new Promise<never>((_, reject) => {
    child.on("error", reject)
    child.on("exit", code => {
      // V8 aborts a process that takes more memory than it may. Node's own codes for errors are small.
      const isError = code !== null && code < 100
      reject(isError ? new Error(`${file.pathname} ended with ${code}`) : new OutOfMemory())
    })
  })
  // Most often the process is ended by the server, which then waits for nothing.
  ended.catch(() => {})
  return { child, ended }
}

const megabyte = 1024 * 1024
const mostHeap = Math.floor(memoryFor.moving.mostOfOne / megabyte)

/** An import or export. */
export interface Job {
  readonly store: Store
  readonly id: string
  readonly owner: string
  /** Called while the work waits. Throws an error if it shall end. */
  readonly check: () => void
}

interface ProcessWork<T> {
  readonly job: Job
  readonly file: URL
  /** The process begins with so many megabytes, and again with twice as many if it needs them. */
  readonly megabytes: number
  /** Gives the process its task and waits for the result. */
  readonly work: (process: ReturnType<typeof startProcess>) => Promise<T>
}

/** Does work in a process whose memory is a part of the server's. */
export const inProcess = <T>({
  job: { store, id, owner, check },
  file,
  megabytes,
  work,
}: ProcessWork<T>): Promise<T> => {
  let heap = Math.min(megabytes, mostHeap)
  return inRoom({ part: "moving", owner, check }, async room => {
    room.need(heap * megabyte)
    // Work that only waits for memory is no reason for a crash.
    return whileRunning(store, id, async () => {
      const started = startProcess(file, heap)
      try {
        return await work(started)
      } catch (error) {
        if (!(error instanceof OutOfMemory) || heap === mostHeap) throw error
        heap = Math.min(2 * heap, mostHeap)
        throw new NeedsMemory(heap * megabyte)
      } finally {
        started.child.kill("SIGKILL")
        await started.ended.catch(() => {})
      }
    })
  })
}
