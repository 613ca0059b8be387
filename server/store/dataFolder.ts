/** The folder with all that the server keeps, which only one process may write to. */
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs"
import { join, resolve } from "node:path"
import Database from "better-sqlite3"

export const databaseIn = (dataDir: string): string => join(dataDir, "notes.sqlite")

/** Beside the database: what it names, and what comes with a backup. */
export const fileFolders = ["assets", "imports"] as const

/** Is there as long as a backup is being put in the place of the earlier data. */
export const restoringIn = (dataDir: string): string => join(dataDir, "restoring")

/** Whoever runs the server has to do something first, which the message says. */
export class DataFolderError extends Error {}

export const restoreCommand = "npm run restore -- <folder of the backup>"

export const lockIn = (dataDir: string): string => join(dataDir, "server.lock")

/** For a server that is just about to end. */
const patienceMs = 3000

/** Returns the way to leave the folder to others, which also happens when the process ends in any way. */
export const lockDataFolder = (dataDir: string): (() => void) => {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 })
  // The system lets go of SQLite's locks together with the process.
  const lock = new Database(lockIn(dataDir), { timeout: patienceMs })
  try {
    // Nothing is ever written there, not even beside it.
    lock.pragma("journal_mode = MEMORY")
    lock.exec("BEGIN EXCLUSIVE")
  } catch (error) {
    lock.close()
    if ((error as { code?: unknown }).code !== "SQLITE_BUSY") throw error
    throw new DataFolderError(
      `morvi-os is already running with the notes in ${resolve(dataDir)}. Use that one, or end it first.`,
    )
  }
  return () => lock.close()
}

const isDamage = (error: unknown): boolean =>
  /^SQLITE_(?:CORRUPT|NOTADB)/.test(String((error as { code?: unknown }).code))

/** Only reads: whatever else is in the folder stays for a closer look. */
export const isDatabaseSound = (file: string): boolean => {
  const db = new Database(file, { readonly: true, timeout: patienceMs })
  try {
    return db.pragma("quick_check(1)", { simple: true }) === "ok"
  } catch (error) {
    if (isDamage(error)) return false
    throw error
  } finally {
    db.close()
  }
}

const closedIn = (dataDir: string): string => join(dataDir, "closed")

const stateOf = (file: string): string => {
  const { ino, size, mtimeMs } = statSync(file)
  return `${ino} ${size} ${mtimeMs}`
}

/** To be called once the database is closed: a large one takes minutes to check. */
export const noteSoundEnd = (dataDir: string): void => {
  try {
    writeFileSync(closedIn(dataDir), stateOf(databaseIn(dataDir)), { mode: 0o600 })
  } catch {
    // On a full disk, for example. The next start checks it.
  }
}

/** Nobody has touched it since, and no log is left that would change it. */
const isAsItWasClosed = (dataDir: string): boolean => {
  const [file, note] = [databaseIn(dataDir), closedIn(dataDir)]
  if (existsSync(`${file}-wal`) || !existsSync(note)) return false
  return readFileSync(note, "utf8") === stateOf(file)
}

/** A server that ran on a damaged database would lose what it is sent, and tell nobody. */
export const checkDataFolder = (dataDir: string): void => {
  if (existsSync(restoringIn(dataDir))) {
    throw new DataFolderError(
      `a backup was being restored to ${resolve(dataDir)}, and that was broken off. Do it again: ${restoreCommand}`,
    )
  }
  const file = databaseIn(dataDir)
  if (!existsSync(file) || isAsItWasClosed(dataDir) || isDatabaseSound(file)) return
  throw new DataFolderError(
    `the database in ${resolve(dataDir)} is damaged. Restore the last backup: ${restoreCommand}
Without a backup, move that folder aside and start again: devices bring back the notes that they have.`,
  )
}
