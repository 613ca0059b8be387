/** Leaves out of packages what the page never uses. */
import type { Plugin } from "vite"

const standIn = "\0no-database-in-the-page"

/**
 * The sync client can also run the database in the page itself, for browsers without workers. We
 * never ask for that, so the page needn't load the database's own interface.
 */
const databaseInWorkerOnly: Plugin = {
  name: "database-in-worker-only",
  apply: "build",
  enforce: "pre",
  resolveId: (id, importer) =>
    id.endsWith("/db/MultiDatabaseServer.js") && importer?.endsWith("/WASQLiteOpenFactory.js")
      ? standIn
      : null,
  load: id =>
    id === standIn
      ? `export class MultiDatabaseServer {
  constructor() { throw new Error("the database needs a worker") }
}`
      : null,
}

/** The lines of an icon have random keys, which no compression makes any smaller. */
const countedIconKeys: Plugin = {
  name: "counted-icon-keys",
  apply: "build",
  transform: (code, id) => {
    if (!id.includes("/lucide-react/dist/esm/icons/")) return null
    let count = 0
    return { code: code.replace(/\bkey: "\w+"/g, () => `key: "${count++}"`), map: null }
  },
}

export const leanPackages = (): Plugin[] => [databaseInWorkerOnly, countedIconKeys]
