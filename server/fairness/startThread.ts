import { Worker } from "node:worker_threads"

/** The sources run through a loader, which each thread has to start for itself. */
const loading = (file: string) => `import("tsx/esm/api").then(({ register }) => {
  register()
  return import(${JSON.stringify(file)})
})`

const mostMegabytes = 1024

/**
 * Runs a file of the server beside it: whatever somebody's package takes, all others get their answers
 * meanwhile, and too much memory ends nothing but that thread. `file` stands in `scripts/buildServer.mjs`.
 */
export const startThread = (file: URL, workerData: unknown): Worker => {
  const options = { workerData, resourceLimits: { maxOldGenerationSizeMb: mostMegabytes } }
  return import.meta.url.endsWith(".ts")
    ? new Worker(loading(file.href), { ...options, eval: true })
    : // The build puts them all side by side.
      new Worker(
        new URL(file.pathname.split("/").at(-1)!.replace(/ts$/, "js"), import.meta.url),
        options,
      )
}
