import { statfsSync } from "node:fs"
import { resolve } from "node:path"
import { setTimeout } from "node:timers/promises"
import { fileURLToPath } from "node:url"
import { fail, readSettings } from "./settings.ts"
import { type RunningServer, startServer } from "./startServer.ts"
import { countAccounts, describeNotes } from "./store/dataFolder.ts"

const settings = readSettings()

const fullDisk = new Set(["SQLITE_FULL", "ENOSPC", "EDQUOT"])

/** With less free space than this, a disk counts as full. */
const leastBytes = 1024 * 1024

/**
 * Whether an error means a full disk. Most of SQLite's codes for that can also mean a broken disk.
 */
const isDiskFull = (code = ""): boolean => {
  if (fullDisk.has(code)) return true
  if (!code.startsWith("SQLITE_IOERR")) return false
  const { bavail, bsize } = statfsSync(settings.dataDir)
  return bavail * bsize < leastBytes
}

/**
 * Ends the server with the shell in which `npm start` runs it, since a signal may only reach the shell.
 * Windows has no such signals.
 */
const endWithShell = () => {
  if (process.env.npm_lifecycle_event !== "start" || process.platform === "win32") return
  const shell = process.ppid
  const watch = setInterval(() => {
    if (process.ppid === shell) return
    clearInterval(watch)
    process.kill(process.pid, "SIGTERM")
  }, 200)
  watch.unref()
}

/** Starts the server. If the disk is full, it tries again until there is space. */
const startWhenPossible = async (isWaiting = false): Promise<RunningServer> => {
  try {
    return await startServer({
      ...settings,
      appDir: fileURLToPath(new URL("../app", import.meta.url)),
    })
  } catch (error) {
    const { code, message, syscall } = error as NodeJS.ErrnoException
    if (code === "EADDRINUSE") {
      return fail(
        `Port ${settings.port} is taken. Choose another one: npm start -- --port ${settings.port + 1}`,
      )
    }
    if (!isDiskFull(code)) {
      const advice = syscall === "mkdir" ? "\nName a folder for the notes: DATA_DIR=<folder>" : ""
      return fail(`morvi-os could not start: ${message}${advice}`)
    }
    if (!isWaiting) {
      console.error(
        `The disk with ${resolve(settings.dataDir)} is full. Delete or move other files on it, and morvi-os starts by itself.`,
      )
    }
    await setTimeout(5000)
    return startWhenPossible(true)
  }
}

endWithShell()
const server = await startWhenPossible()

/** Says where the notes are. Whoever has updated sees at once if the server has begun anew. */
const describeData = (): string => {
  const folder = resolve(settings.dataDir)
  const accounts = countAccounts(folder)
  if (accounts > 0) return `The ${describeNotes(accounts)} are in ${folder}`
  const first = settings.isClosed ? " Make the first one: npm run password -- <name>" : ""
  return `${folder} is new: nobody has an account yet.${first} If you have run morvi-os before, end it and start it with DATA_DIR=<the folder of your notes>. Earlier versions kept them in their own folder, in "data".`
}

console.log(`morvi-os is running at ${server.url}/app/`)
console.log(describeData())

for (const signal of ["SIGINT", "SIGTERM"] as const) {
  process.once(signal, () => void server.close().then(() => process.exit(0)))
}
