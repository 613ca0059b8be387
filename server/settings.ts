import { parseArgs } from "node:util"

/** Whoever starts the server made a mistake, and needs no stack to see it. */
export const fail = (message: string): never => {
  console.error(message)
  process.exit(1)
}

const dataDirOption = { type: "string", default: process.env.DATA_DIR || "./data" } as const

const readOptions = () => {
  const { PORT, HOST, PUBLIC_HOST } = process.env
  try {
    return parseArgs({
      options: {
        port: { type: "string", default: PORT || "4310" },
        "data-dir": dataDirOption,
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

/** For the commands that take a folder: what stands there after the options. */
export const readFolder = () => {
  try {
    const options = { "data-dir": dataDirOption }
    const { values, positionals } = parseArgs({ options, allowPositionals: true })
    // Half of a name may be somebody else's.
    if (positionals.length > 1) fail(`Put it into quotation marks: "${positionals.join(" ")}"`)
    return { dataDir: values["data-dir"], folder: positionals[0] }
  } catch (error) {
    return fail((error as Error).message)
  }
}
