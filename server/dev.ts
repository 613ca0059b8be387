import { readFile } from "node:fs/promises"
import { join } from "node:path"
import { createServer as createVite } from "vite"
import { readSettings } from "./settings.ts"
import { startServer } from "./startServer.ts"

/**
 * The server for development. It serves the application from its sources, and pages reload after a change.
 * It has notes of its own, since unfinished code could harm the real ones.
 */
const server = await startServer({
  ...readSettings(() => "./data/dev"),
  serveApp: async httpServer => {
    const vite = await createVite({
      server: { middlewareMode: true, hmr: { server: httpServer } },
      appType: "spa",
    })
    return {
      serve: ({ request, response }) =>
        new Promise((_, failed) => vite.middlewares(request, response, failed)),
      readPage: async () =>
        vite.transformIndexHtml("/", await readFile(join(vite.config.root, "index.html"), "utf8")),
    }
  },
})

console.log(`morvi-os is running at ${server.url}/app/ and reloads with every change`)
