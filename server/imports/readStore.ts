import Database from "better-sqlite3"
import type { Store } from "../store/openStore.ts"
import { createRowStore } from "../store/rowStore.ts"

/** The server's database as another thread may have it: it sees what was written, and writes nothing. */
export type ReadStore = Pick<Store, "db" | "readRow">

export const openReadStore = (file: string): ReadStore => {
  const db = new Database(file, { readonly: true, timeout: 10_000 })
  return { db, readRow: createRowStore(db, () => {}).readRow }
}
