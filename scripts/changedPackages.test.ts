/*
 * Runs the `transform` of each plugin on the installed file of its package and expects other code
 * back, so a package whose code no longer fits fails here.
 */
import { readFileSync } from "node:fs"
import { fileURLToPath } from "node:url"
import { expect, test } from "vitest"
import { fullDiskInIndexedDb } from "./fullDiskInIndexedDb.ts"
import { noStackAtStart } from "./noStackAtStart.ts"
import { quickDatabaseFiles } from "./quickDatabaseFiles.ts"
import { wholeDatabaseWorker } from "./wholeDatabaseWorker.ts"

test.each([
  [quickDatabaseFiles, "@journeyapps/wa-sqlite/src/examples/OPFSCoopSyncVFS.js"],
  [fullDiskInIndexedDb, "@journeyapps/wa-sqlite/src/examples/IDBBatchAtomicVFS.js"],
  [wholeDatabaseWorker, "@powersync/web/lib/db/adapters/wa-sqlite/vfs.js"],
  [noStackAtStart, "prosemirror-model/dist/index.js"],
])("%o still finds in its package what the build changes there", (plugin, file) => {
  const path = fileURLToPath(new URL(`../node_modules/${file}`, import.meta.url))
  const code = readFileSync(path, "utf8")
  // Becomes `this` inside `transform`, so a plugin that calls `this.warn` fails the test.
  const build = {
    warn: (message: string) => {
      throw new Error(message)
    },
  }
  const transform = plugin().transform as unknown as (code: string, id: string) => { code: string }
  // A `transform` that returns null fails as well, since reading `code` from it throws.
  expect(transform.call(build, code, path).code).not.toBe(code)
})
