import type { Plugin } from "vite"

/** The modules that the worker of the device's database needs, with a file system or without. */
const parts = [
  "@journeyapps/wa-sqlite/dist/wa-sqlite.mjs",
  "@journeyapps/wa-sqlite/src/examples/OPFSCoopSyncVFS.js",
  "@journeyapps/wa-sqlite/dist/wa-sqlite-async.mjs",
  "@journeyapps/wa-sqlite/src/examples/IDBBatchAtomicVFS.js",
]

/**
 * The page needs a while until it tells its worker which file to open. In the meantime the worker
 * reads and compiles SQLite.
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
 * Puts these modules into the worker's own file. While a new service worker takes over, Firefox refuses
 * modules to a worker and never asks for them again, so the first start after an update would fail.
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
