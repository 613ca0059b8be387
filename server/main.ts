import { fileURLToPath } from "node:url"
import { fail, readSettings } from "./settings.ts"
import { startServer } from "./startServer.ts"

const settings = readSettings()

const server = await startServer({
  ...settings,
  appDir: fileURLToPath(new URL("../app", import.meta.url)),
}).catch((error: NodeJS.ErrnoException) =>
  fail(
    error.code === "EADDRINUSE"
      ? `Port ${settings.port} is taken. Choose another one: npm start -- --port ${settings.port + 1}`
      : `morvi-os could not start: ${error.message}`,
  ),
)

console.log(`morvi-os is running at ${server.url}/app/`)

for (const signal of ["SIGINT", "SIGTERM"] as const) {
  process.once(signal, () => void server.close().then(() => process.exit(0)))
}
