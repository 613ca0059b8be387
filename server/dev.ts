import { createServer as createVite } from "vite"
import { startServer } from "./startServer.ts"

/** The real server for development: the application comes from its sources and reloads itself. */
const server = await startServer({
  port: Number(process.env.PORT || 4310),
  dataDir: process.env.DATA_DIR || "./data",
  host: process.env.HOST || "127.0.0.1",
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
