/** The folder with all data of the server. Only one process may write to it. */
import { chmodSync, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs"
import { join, resolve } from "node:path"
import Database from "better-sqlite3"

export const databaseIn = (dataDir: string): string => join(dataDir, "notes.sqlite")

/** The folders with files that the database names. They belong to a backup. */
export const fileFolders = ["assets", "imports"] as const

/** Keeps other users from reading a file. Network shares can lack such rights and refuse. */
export const closeToOthers = (file: string): void => {
  try {
    chmodSync(file, 0o600)
  } catch {}
}

/** A folder that exists while a backup is being restored. */
export const restoringIn = (dataDir: string): string => join(dataDir, "restoring")

/** A fault that the person who runs the server has to mend first. The message says how. */
export class DataFolderError extends Error {}

/** Names the data folder, since the server may have got it by a setting that the next command lacks. */
export const restoreCommand = (dataDir: string): string =>
  `npm run restore -- --data-dir "${resolve(dataDir)}" "<folder of the backup>"`

export const lockIn = (dataDir: string): string => join(dataDir, "server.lock")

/** How long to wait for a server that is just ending. */
const patienceMs = 3000

/** Locks the folder until the process ends, or until it calls the returned function. */
export const lockDataFolder = (dataDir: string): (() => void) => {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 })
  // The system releases SQLite's locks when a process ends, even after a crash.
  const lock = new Database(lockIn(dataDir), { timeout: patienceMs })
  try {
    // Keeps SQLite from creating a journal file beside the lock.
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

/** Only reads, so that a damaged database stays as it is for a closer look. */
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

/** How many people have an account on the server with this data folder, or had one when it was backed up. */
export const countAccounts = (dataDir: string): number => {
  const db = new Database(databaseIn(dataDir), { readonly: true, timeout: patienceMs })
  try {
    return Number(db.prepare("SELECT count(*) FROM accounts").pluck().get())
  } finally {
    db.close()
  }
}

/** Says of how many people the notes are. */
export const describeNotes = (accounts: number): string =>
  `notes of ${accounts === 1 ? "1 account" : `${accounts} accounts`}`

const closedIn = (dataDir: string): string => join(dataDir, "closed")

const stateOf = (file: string): string => {
  const { ino, size, mtimeMs } = statSync(file)
  return `${ino} ${size} ${mtimeMs}`
}

/**
 * Records the state of the closed database. The next start then needn't check it, which takes minutes for
 * a large one.
 */
export const recordCleanClose = (dataDir: string): void => {
  try {
    writeFileSync(closedIn(dataDir), stateOf(databaseIn(dataDir)), { mode: 0o600 })
  } catch {
    // The disk can be full. The next start then checks the database.
  }
}

/** Whether the database is as the last server closed it: unchanged since, and without a log. */
const isUnchangedSinceClose = (dataDir: string): boolean => {
  const [file, record] = [databaseIn(dataDir), closedIn(dataDir)]
  if (existsSync(`${file}-wal`) || !existsSync(record)) return false
  return readFileSync(record, "utf8") === stateOf(file)
}

/** Throws if the data can't be used. A server with a damaged database would lose new edits without a sign. */
export const checkDataFolder = (dataDir: string): void => {
  if (existsSync(restoringIn(dataDir))) {
    throw new DataFolderError(
      `a backup was being restored to ${resolve(dataDir)}, and that was broken off. Do it again: ${restoreCommand(dataDir)}`,
    )
  }
  const file = databaseIn(dataDir)
  if (!existsSync(file) || isUnchangedSinceClose(dataDir) || isDatabaseSound(file)) return
  throw new DataFolderError(
    `the database in ${resolve(dataDir)} is damaged. Restore the last backup: ${restoreCommand(dataDir)}
Without a backup, move that folder aside and start again: devices bring back the notes that they have.`,
  )
}
