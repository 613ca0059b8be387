/** What was erased leaves room in the database file. New text takes it; what is more goes back to the disk. */
import type { Store } from "./openStore.ts"

/** In pages of 4 KB. Moving them keeps everybody waiting for some milliseconds. */
const pagesAtOnce = 500

/** How much of the file may stay free for what comes next. */
const spareShare = 0.1

const numberOf = ({ db }: Store, pragma: string): number =>
  Number(db.pragma(pragma, { simple: true }))

const spare = (store: Store): number =>
  numberOf(store, "freelist_count") / numberOf(store, "page_count")

/** To be called again and again. */
export const giveRoomBack = (store: Store): void => {
  if (spare(store) > spareShare) store.db.pragma(`incremental_vacuum(${pagesAtOnce})`)
}

/**
 * An earlier version of the server made files that only get smaller when they are written anew. That takes
 * its time, so it is done at the start, once most of the file is free.
 */
export const mayGiveRoomBack = (store: Store): void => {
  const isOld = numberOf(store, "auto_vacuum") === 0
  if (!isOld || spare(store) < 0.5) return
  try {
    store.db.exec("PRAGMA auto_vacuum = INCREMENTAL; VACUUM")
  } catch (error) {
    // A full disk, for example. The file is as it was.
    console.error("vacuum", error)
  }
}
