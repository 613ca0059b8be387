import { createServer as createVite } from "vite"
import { readSettings } from "./settings.ts"
import { startServer } from "./startServer.ts"

/** The real server for development: the application comes from its sources and reloads itself. */
const server = await startServer({
  ...readSettings(),
  serveApp: async httpServer => {
    const vite = await createVite({
      server: { middlewareMode: true, hmr: { server: httpServer } },
      appType: "spa",
    })
    return ({ request, response }) =>
      new Promise((_, failed) => vite.middlewares(request, response, failed))
  },
})

console.log(`morvi-os is running at ${server.url}/app/ and reloads with every change`)
