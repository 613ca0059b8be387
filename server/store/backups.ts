import { constants, existsSync } from "node:fs"
import { copyFile, lchown, link, mkdir, mkdtemp, readdir, rename, rm, stat } from "node:fs/promises"
import { dirname, join, resolve } from "node:path"
import Database from "better-sqlite3"
import {
  closeToOthers,
  countAccounts,
  DataFolderError,
  databaseIn,
  fileFolders,
  isDatabaseSound,
  lockDataFolder,
  lockIn,
  restoringIn,
} from "./dataFolder.ts"

/** Makes a folder that only the server's user can open. */
const makeFolder = (path: string) => mkdir(path, { mode: 0o700 })

/** Names a folder by the local time, so that people find it. */
const datedName = (): string => {
  const now = new Date()
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000)
  return local.toISOString().slice(0, 19).replace("T", "_").replaceAll(":", "-")
}

/** Adds a number to the name if there is such a folder, made within the same second. */
const freeName = (folder: string, start: string): string => {
  let name = start
  for (let count = 2; existsSync(join(folder, name)); count++) name = `${start}_${count}`
  return name
}

const copyClosed = async (from: string, to: string): Promise<void> => {
  await copyFile(from, to, constants.COPYFILE_FICLONE)
  closeToOthers(to)
}

const isMissing = (error: unknown): boolean => (error as NodeJS.ErrnoException).code === "ENOENT"

const filesIn = async (folder: string): Promise<string[]> => {
  try {
    const entries = await readdir(folder, { withFileTypes: true })
    return entries.filter(entry => entry.isFile()).map(({ name }) => name)
  } catch (error) {
    if (isMissing(error)) return []
    throw error
  }
}

/**
 * Copies the files of a folder. With `earlier`, files that the last backup has are linked and take no
 * space. A file that disappears meanwhile isn't needed.
 */
const copyFiles = async (from: string, to: string, earlier?: string): Promise<void> => {
  await makeFolder(to)
  for (const name of await filesIn(from)) {
    const [source, copy] = [join(from, name), join(to, name)]
    try {
      if (earlier && (await isSameSize(source, join(earlier, name)))) {
        // Not every file system has links.
        const isLinked = await link(join(earlier, name), copy).then(
          () => true,
          () => false,
        )
        if (isLinked) continue
      }
      await copyClosed(source, copy)
    } catch (error) {
      if (!isMissing(error)) throw error
    }
  }
}

const isSameSize = async (source: string, other: string): Promise<boolean> =>
  (await stat(other).catch(() => null))?.size === (await stat(source)).size

/**
 * All pages are copied in one step. Between smaller steps, each change by the running server would make
 * SQLite begin again.
 */
const allPages = 2 ** 31 - 1

/** Copies the database with the changes that are still in its log. */
const copyDatabase = async (from: string, to: string): Promise<void> => {
  const db = new Database(from, { readonly: true, fileMustExist: true, timeout: 10_000 })
  try {
    await db.backup(to, { progress: () => allPages })
  } finally {
    db.close()
  }
  const copy = new Database(to)
  // Puts the copy into one file without a log, so that no part of it can be forgotten.
  copy.pragma("journal_mode = DELETE")
  copy.close()
  closeToOthers(to)
}

const backupName = /^\d{4}-\d\d-\d\d_\d\d-\d\d-\d\d(?:_\d+)?$/

const lastBackupIn = async (folder: string): Promise<string | undefined> =>
  (await readdir(folder).catch(() => []))
    .filter(name => backupName.test(name))
    .sort()
    .at(-1)

/**
 * Makes the folder for all backups. While its disk isn't connected, the folder above is missing or empty, and
 * the backups would go to the system's disk without a word.
 */
const makeTarget = async (target: string): Promise<void> => {
  const path = resolve(target)
  if (existsSync(path)) return
  const above = dirname(path)
  const beside = await readdir(above).catch(error => (isMissing(error) ? [] : null))
  if (beside?.length === 0) {
    throw new DataFolderError(
      `${above} is ${existsSync(above) ? "empty" : "missing"}. Connect its disk. If that is there, make the folder first: mkdir -p "${path}"`,
    )
  }
  await makeFolder(path)
}

/**
 * Copies all data of the server into a new folder in `target` and returns its path. The server can be
 * running: files are copied after the database that names them, and they never change. A server with fewer
 * than `leastAccounts` isn't copied.
 */
export const backUp = async (
  dataDir: string,
  target: string,
  leastAccounts = 0,
): Promise<string> => {
  if (!existsSync(databaseIn(dataDir))) {
    throw new DataFolderError(`there are no notes in ${resolve(dataDir)}.`)
  }
  await makeTarget(target)
  const last = await lastBackupIn(target)
  const start = datedName()
  // A backup that was interrupted must not look like a complete one.
  const unfinished = await mkdtemp(join(target, `${start}.unfinished-`))
  try {
    await copyDatabase(databaseIn(dataDir), databaseIn(unfinished))
    if (!isDatabaseSound(databaseIn(unfinished))) {
      throw new DataFolderError(
        `the database in ${resolve(dataDir)} is damaged. Keep your earlier backups, and restart the server: it says what to do.`,
      )
    }
    if (countAccounts(unfinished) < leastAccounts) {
      throw new DataFolderError(
        `nobody has an account in ${resolve(dataDir)}. Name the folder of your notes: DATA_DIR=<folder>`,
      )
    }
    for (const folder of fileFolders) {
      // Only these files have the digest of their content as a name, so that files of one name are equal.
      const earlier = last && folder === "assets" ? join(target, last, folder) : undefined
      await copyFiles(join(dataDir, folder), join(unfinished, folder), earlier)
    }
    const made = join(target, freeName(target, start))
    await rename(unfinished, made)
    return made
  } catch (error) {
    await rm(unfinished, { recursive: true, force: true })
    throw error
  }
}

/** Gives files that root has written to the owner of the data folder, as whom the server runs. */
const giveToOwner = async (dataDir: string, ...paths: readonly string[]): Promise<void> => {
  if (process.getuid?.() !== 0) return
  const { uid, gid } = await stat(dataDir)
  for (const path of paths) await lchown(path, uid, gid)
}

/** All that a server can have in its data folder, with the logs that a crashed one doesn't remove. */
const keptNames = [
  ...["", "-wal", "-shm", "-journal"].map(ending => `notes.sqlite${ending}`),
  ...fileFolders,
  "exports",
]

/**
 * Ends all sessions of a backup: since then somebody may have signed out, or got a new password after a theft.
 */
const endSessions = (file: string): void => {
  const db = new Database(file)
  db.exec("DELETE FROM sessions")
  db.close()
}

/** The accounts whose password has changed since the backup, as far as the earlier database can tell. */
const olderPasswordsIn = (file: string, earlier: string): readonly string[] => {
  const passwordsIn = (path: string) => {
    const db = new Database(path, { readonly: true, fileMustExist: true })
    try {
      const sql = "SELECT id, name, password FROM accounts ORDER BY name_key"
      return db.prepare<[], { id: string; name: string; password: string }>(sql).all()
    } finally {
      db.close()
    }
  }
  try {
    const latest = new Map(passwordsIn(earlier).map(({ id, password }) => [id, password]))
    return passwordsIn(file)
      .filter(({ id, password }) => (latest.get(id) ?? password) !== password)
      .map(({ name }) => name)
  } catch {
    // There was none, or it is damaged, which is why people restore backups.
    return []
  }
}

interface Restored {
  /** The folder with the earlier data, or null if there were none. */
  readonly earlier: string | null
  /** The names of the accounts that have their previous password again. */
  readonly olderPasswords: readonly string[]
}

/**
 * Replaces the server's data by a backup. Everybody has to sign in again. A backup with fewer than
 * `leastAccounts` is refused.
 */
export const restore = async (
  backup: string,
  dataDir: string,
  leastAccounts = 0,
): Promise<Restored> => {
  const source = databaseIn(backup)
  if (!existsSync(source)) {
    const last = await lastBackupIn(backup)
    throw new DataFolderError(
      last
        ? `${resolve(backup)} is the folder of all backups. Take one of them, such as ${resolve(backup, last)}`
        : `there is no backup in ${resolve(backup)}.`,
    )
  }
  if (!isDatabaseSound(source)) {
    throw new DataFolderError(`the backup in ${resolve(backup)} is damaged. Take an earlier one.`)
  }
  if (countAccounts(backup) < leastAccounts) {
    throw new DataFolderError(`nobody has an account in ${resolve(backup)}. Take another one.`)
  }
  const unlock = lockDataFolder(dataDir)
  const restoring = restoringIn(dataDir)
  const copy = `${restoring}.unfinished`
  try {
    await rm(copy, { recursive: true, force: true })
    await makeFolder(copy)
    await copyDatabase(source, databaseIn(copy))
    endSessions(databaseIn(copy))
    const olderPasswords = olderPasswordsIn(databaseIn(copy), databaseIn(dataDir))
    for (const folder of fileFolders) await copyFiles(join(backup, folder), join(copy, folder))
    const copied = await readdir(copy, { recursive: true })
    await giveToOwner(dataDir, lockIn(dataDir), ...copied.map(name => join(copy, name)))

    // While the folder `restoring` exists, no server starts.
    await rm(restoring, { recursive: true, force: true })
    await rename(copy, restoring)
    const present = keptNames.filter(name => existsSync(join(dataDir, name)))
    const earlier = join(dataDir, freeName(dataDir, `before_${datedName()}`))
    if (present.length > 0) {
      await makeFolder(earlier)
      await giveToOwner(dataDir, earlier)
    }
    for (const name of present) await rename(join(dataDir, name), join(earlier, name))
    for (const name of await readdir(restoring)) {
      await rename(join(restoring, name), join(dataDir, name))
    }
    await rm(restoring, { recursive: true })
    return { earlier: present.length > 0 ? earlier : null, olderPasswords }
  } finally {
    await rm(copy, { recursive: true, force: true })
    unlock()
  }
}
