/** Reads and deletes the files of databases, also of those that SQLite can't open any more. */
import { isDatabaseInIndexedDb } from "./storagePlace.ts"

/** A part of a file, as the database's worker stores it in IndexedDB. */
interface StoredPart {
  /** The place in the file as a negative number, so that the last part comes first. */
  readonly offset: number
  readonly data: Uint8Array
}

const readParts = async (name: string): Promise<readonly StoredPart[]> => {
  // Opening a database that doesn't exist would make it.
  const known = await indexedDB.databases()
  if (!known.some(database => database.name === name)) return []
  const database = await new Promise<IDBDatabase>((resolve, reject) => {
    const request = indexedDB.open(name)
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
  try {
    return await new Promise((resolve, reject) => {
      const range = IDBKeyRange.bound([`/${name}`], [`/${name}`, []])
      const request = database.transaction("blocks").objectStore("blocks").getAll(range)
      request.onsuccess = () => resolve(request.result)
      request.onerror = () => reject(request.error)
    })
  } finally {
    database.close()
  }
}

const joinParts = (parts: readonly StoredPart[]): Blob => {
  const [{ offset: start, data: end }] = parts as [StoredPart]
  const content = new Uint8Array(end.length - start)
  for (const { offset, data } of parts.toReversed()) content.set(data, -offset)
  return new Blob([content])
}

/** Null when there is no such file. */
export const readDatabaseFile = async (name: string): Promise<Blob | null> => {
  if (isDatabaseInIndexedDb()) {
    const parts = await readParts(name)
    return parts.length ? joinParts(parts) : null
  }
  const root = await globalThis.navigator?.storage?.getDirectory()
  const handle = await root?.getFileHandle(name).catch(() => null)
  return handle ? handle.getFile() : null
}

/** Never fails: a file that another page still has open is deleted some other time. */
export const removeDatabaseFile = async (name: string): Promise<void> => {
  if (isDatabaseInIndexedDb()) {
    indexedDB.deleteDatabase(name)
    return
  }
  const root = await globalThis.navigator?.storage?.getDirectory()
  for (const end of ["", "-journal", "-wal"]) await root?.removeEntry(name + end).catch(() => {})
}
