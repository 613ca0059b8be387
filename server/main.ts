import { fileURLToPath } from "node:url"
import { parseArgs } from "node:util"
import { startServer } from "./startServer.ts"

const fail = (message: string): never => {
  console.error(message)
  process.exit(1)
}

const readSettings = () => {
  const { PORT, DATA_DIR, HOST } = process.env
  try {
    return parseArgs({
      options: {
        port: { type: "string", default: PORT || "4310" },
        "data-dir": { type: "string", default: DATA_DIR || "./data" },
        host: { type: "string", default: HOST || "127.0.0.1" },
      },
    }).values
  } catch (error) {
    return fail((error as Error).message)
  }
}

const values = readSettings()
const port = Number(values.port)
if (!Number.isInteger(port) || port < 0 || port > 65_535) fail(`Not a port: ${values.port}`)

const server = await startServer({
  port,
  dataDir: values["data-dir"],
  host: values.host,
  appDir: fileURLToPath(new URL("../app", import.meta.url)),
}).catch((error: NodeJS.ErrnoException) =>
  fail(
    error.code === "EADDRINUSE"
      ? `Port ${port} is taken. Choose another one: npm start -- --port ${port + 1}`
      : `morvi-os could not start: ${error.message}`,
  ),
)

console.log(`morvi-os is running at ${server.url}/app/`)

for (const signal of ["SIGINT", "SIGTERM"] as const) {
  process.once(signal, () => void server.close().then(() => process.exit(0)))
}
