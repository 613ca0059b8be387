import { existsSync } from "node:fs"
import { homedir } from "node:os"
import { join } from "node:path"
import { parseArgs } from "node:util"
import { databaseIn } from "./store/dataFolder.ts"

/** Ends the process with a message for the person who started it. A stack trace would say nothing more. */
export const fail = (message: string): never => {
  console.error(message)
  process.exit(1)
}

/** Builds before 31 December 2026 kept the notes here, in their own folder. Who began so goes on so. */
const ownFolder = "./data"

/** Outside of the program's folder, so that the next version finds the notes, wherever it lies. */
const usualDataDir = (): string =>
  existsSync(databaseIn(ownFolder)) ? ownFolder : join(homedir(), ".morvi-os")

const dataDirOption = { type: "string", default: process.env.DATA_DIR || "" } as const

const readOptions = () => {
  const { PORT, HOST, PUBLIC_HOST, SIGN_UP } = process.env
  try {
    return parseArgs({
      options: {
        port: { type: "string", default: PORT || "4310" },
        "data-dir": dataDirOption,
        host: { type: "string", default: HOST || "127.0.0.1" },
        "public-host": { type: "string", default: PUBLIC_HOST || "" },
        "sign-up": { type: "string", default: SIGN_UP || "open" },
      },
    }).values
  } catch (error) {
    return fail((error as Error).message)
  }
}

/** People also give the whole address, as it stands in the browser. */
const hostName = (text: string): string => {
  const address = text.includes("://") ? text : `https://${text}`
  return URL.canParse(address) ? new URL(address).hostname : text
}

/** The server's settings from the command line, or else from the environment. */
export const readSettings = (otherDataDir = usualDataDir) => {
  const options = readOptions()
  const { port: text, "data-dir": dataDir, host, "public-host": names, "sign-up": signUp } = options
  const port = Number(text)
  if (!Number.isInteger(port) || port < 0 || port > 65_535) fail(`Not a port: ${text}`)
  // A door that somebody meant to close mustn't stay open because of a slip.
  if (signUp !== "open" && signUp !== "closed")
    fail(`SIGN_UP is "open" or "closed", not "${signUp}"`)
  const publicHosts = names.split(",").map(name => hostName(name.trim()))
  return {
    port,
    dataDir: dataDir || otherDataDir(),
    host,
    publicHosts,
    isClosed: signUp === "closed",
  }
}

/** The folder that is given to a command after its options. */
export const readFolder = () => {
  try {
    const options = { "data-dir": dataDirOption }
    const { values, positionals } = parseArgs({ options, allowPositionals: true })
    // A name with blanks arrives in parts, and the first part could be another folder.
    if (positionals.length > 1) fail(`Put it into quotation marks: "${positionals.join(" ")}"`)
    return { dataDir: values["data-dir"] || usualDataDir(), folder: positionals[0] }
  } catch (error) {
    return fail((error as Error).message)
  }
}
