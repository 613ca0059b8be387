/**
 * The worker of the device database takes as long to start as all the rest of the application. On a device
 * that holds notes, a script of the page's own starts it before any module has been read.
 */
import { storedText } from "../prefs/localValues.ts"

/** Names the account whose notes the device holds. */
export const dbOwnerKey = "plenk-os:db-owner"

/** What is kept in IndexedDB: "all", only "files", or nothing. */
export const inIndexedDbKey = "plenk-os:in-indexed-db"

const page = globalThis as { morviDatabaseWorker?: Worker }

export const startFirstWorker = (url: string): void => {
  const hasNotes = storedText(dbOwnerKey).read() !== null
  // In IndexedDB all tabs share one worker.
  if (!hasNotes || storedText(inIndexedDbKey).read() === "all") return
  const worker = new Worker(url, { type: "module", name: "device-database" })
  // The sync client can still start another.
  worker.onerror = takeFirstWorker
  page.morviDatabaseWorker = worker
}

/** Can be had once: who opens the database again needs a new one. */
export const takeFirstWorker = (): Worker | undefined => {
  const worker = page.morviDatabaseWorker
  delete page.morviDatabaseWorker
  return worker
}
