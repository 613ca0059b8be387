import type { Plugin } from "vite"

/** What the worker of the device database needs, with the browser's files or without them. */
const parts = [
  "@journeyapps/wa-sqlite/dist/wa-sqlite.mjs",
  "@journeyapps/wa-sqlite/src/examples/OPFSCoopSyncVFS.js",
  "@journeyapps/wa-sqlite/dist/wa-sqlite-async.mjs",
  "@journeyapps/wa-sqlite/src/examples/IDBBatchAtomicVFS.js",
]

/**
 * The page is busy when its worker is there, and takes a while until it says which file to open. SQLite is
 * read and compiled meanwhile.
 */
const early = `
let early = "DedicatedWorkerGlobalScope" in globalThis ? part0.default() : null;
early?.catch(() => {});
const openSqlite = () => {
  const opening = early ?? part0.default();
  early = null;
  return opening;
};
`

/**
 * Brings them in the worker's own file. Firefox gives a worker no modules while a new service worker takes
 * over, and never asks again for one that it has refused: the first start after an update would fail.
 */
export const wholeDatabaseWorker = (): Plugin => ({
  name: "whole-database-worker",
  apply: "build",
  transform(code, id) {
    if (!id.endsWith("/adapters/wa-sqlite/vfs.js")) return null
    const requests = parts.map(path => `await import('${path}')`)
    if (!requests.every(request => code.includes(request))) {
      this.warn("the device database asks for other parts than before")
    }
    const imports = parts.map((path, index) => `import * as part${index} from '${path}';\n`)
    const whole = requests.reduce(
      (text, request, index) =>
        text.replace(request, index === 0 ? "{ default: openSqlite }" : `part${index}`),
      code,
    )
    return { code: imports.join("") + early + whole, map: null }
  },
})
