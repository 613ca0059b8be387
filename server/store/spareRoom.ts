/**
 * Erased rows leave free space in the database file. New rows use it again, and what is more than a tenth
 * of the file is given back to the disk.
 */
import type { Store } from "./openStore.ts"

/** In pages of 4 KB. Other requests wait for some milliseconds while they are moved. */
const pagesAtOnce = 500

/** The part of the file that can stay free for new rows. */
const spareShare = 0.1

const numberOf = ({ db }: Store, pragma: string): number =>
  Number(db.pragma(pragma, { simple: true }))

const spare = (store: Store): number =>
  numberOf(store, "freelist_count") / numberOf(store, "page_count")

/** Gives a part of the free space back to the disk. Must be called repeatedly. */
export const shrinkDatabase = (store: Store): void => {
  if (spare(store) > spareShare) store.db.pragma(`incremental_vacuum(${pagesAtOnce})`)
}

/**
 * Shrinks a database file by writing it anew, which takes a while. Files that were made before
 * 30 December 2026 can't be shrunk in parts. Only done when most of the file is free.
 */
export const shrinkOldDatabase = (store: Store): void => {
  const isOld = numberOf(store, "auto_vacuum") === 0
  if (!isOld || spare(store) < 0.5) return
  try {
    store.db.exec("PRAGMA auto_vacuum = INCREMENTAL; VACUUM")
  } catch (error) {
    // The disk can be full. The file then stays as it is.
    console.error("vacuum", error)
  }
}
