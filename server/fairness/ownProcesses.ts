/** The threads and processes in which the server runs some of its own files. */
import { type ChildProcess, fork } from "node:child_process"
import { fileURLToPath } from "node:url"
import { getHeapStatistics } from "node:v8"
import { Worker } from "node:worker_threads"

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

/**
 * Runs a file of the server in a process of its own, for what others have made. A thread that takes too
 * much memory can end the whole server, a process only itself.
 */
export const startProcess = (file: URL, heapMegabytes: number): ChildProcess =>
  fork(fileURLToPath(isSource ? file : builtFile(file)), {
    serialization: "advanced",
    execArgv: [`--max-old-space-size=${heapMegabytes}`, ...(isSource ? ["--import", "tsx"] : [])],
    // Without memory, V8 would write pages into the server's log.
    stdio: ["ignore", "inherit", "ignore", "ipc"],
  })
