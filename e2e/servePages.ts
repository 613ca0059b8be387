/** Serves the pages in harness/pages to all test files. They are built when the first one is asked for. */
import { execFile } from "node:child_process"
import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { promisify } from "node:util"
import { preview } from "vite"
import type { TestProject } from "vitest/node"

declare module "vitest" {
  export interface ProvidedContext {
    /** Where the pages in harness/pages are served. */
    pagesUrl: string
  }
}

const root = fileURLToPath(new URL("../harness/pages", import.meta.url))

/**
 * Runs Vite in a process of its own, so NODE_ENV changes there alone. The promise is rejected if
 * the command fails.
 */
const build = (folder: string) =>
  promisify(execFile)(
    "npx",
    ["vite", "build", root, "--outDir", folder, "--emptyOutDir", "--logLevel", "error"],
    { env: { ...process.env, NODE_ENV: "production" } },
  )

/**
 * The server starts at once on an empty folder. The function returned is the teardown, which stops
 * the server before its folder is removed.
 */
export default async ({ provide }: TestProject) => {
  const folder = await mkdtemp(join(tmpdir(), "morvi-pages-"))
  let built: Promise<unknown> | undefined
  // Port 0 lets the system pick a free one, so the address is known only from `resolvedUrls`.
  const server = await preview({
    configFile: false,
    root,
    appType: "mpa",
    logLevel: "error",
    build: { outDir: folder },
    preview: { host: "127.0.0.1", port: 0 },
    plugins: [
      {
        name: "build-at-first-request",
        configurePreviewServer: ({ middlewares }) => {
          middlewares.use((_request, _answer, next) => {
            // Keeps the promise rather than its result, so requests during the build wait for the
            // same one. If it fails, each later request gets that error too.
            built ??= build(folder)
            built.then(() => next(), next)
          })
        },
      },
    ],
  })
  provide("pagesUrl", server.resolvedUrls!.local[0]!)
  return async () => {
    await server.close()
    await rm(folder, { recursive: true, force: true })
  }
}
