import { parseArgs } from "node:util"

/** Whoever starts the server made a mistake, and needs no stack to see it. */
export const fail = (message: string): never => {
  console.error(message)
  process.exit(1)
}

const readOptions = () => {
  const { PORT, DATA_DIR, HOST, PUBLIC_HOST } = process.env
  try {
    return parseArgs({
      options: {
        port: { type: "string", default: PORT || "4310" },
        "data-dir": { type: "string", default: DATA_DIR || "./data" },
        host: { type: "string", default: HOST || "127.0.0.1" },
        "public-host": { type: "string", default: PUBLIC_HOST || "" },
      },
    }).values
  } catch (error) {
    return fail((error as Error).message)
  }
}

/** From the command line, else from the environment. */
export const readSettings = () => {
  const { port: text, "data-dir": dataDir, host, "public-host": names } = readOptions()
  const port = Number(text)
  if (!Number.isInteger(port) || port < 0 || port > 65_535) fail(`Not a port: ${text}`)
  const publicHosts = names.split(",").map(name => name.trim())
  return { port, dataDir, host, publicHosts }
}
