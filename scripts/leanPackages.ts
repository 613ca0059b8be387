/** Leaves out of packages what the page never uses. */
import { fileURLToPath } from "node:url"
import type { Plugin } from "vite"

const missing = (name: string): string => `export class ${name} {
  constructor() { throw new Error("this build leaves out ${name}") }
}`

/** Modules by their path, and what the page gets in their place; workers get the real ones. */
const standIns: Readonly<Record<string, string>> = {
  // The sync client can also run the database in the page itself, or on a server that draws pages.
  "@powersync/web/lib/worker/db/MultiDatabaseServer.js": missing("MultiDatabaseServer"),
  "@powersync/web/lib/db/adapters/SSRDBAdapter.js": missing("SSRDBAdapter"),
  "@powersync/web/lib/db/sync/SSRWebStreamingSyncImplementation.js": missing(
    "SSRStreamingSyncImplementation",
  ),
  // We listen for changed tables and ask for the rows ourselves.
  "@powersync/shared-internals/lib/client/CustomQuery.js": missing("CustomQuery"),
  "@powersync/shared-internals/lib/client/watched/OnChangeQueryProcessor.js":
    missing("OnChangeQueryProcessor"),
  // Triggers that record the differences of a table; it cleans up after them at each start.
  "@powersync/shared-internals/lib/client/triggers/TriggerManagerImpl.js": `
export class TriggerManagerImpl {
  updateDefaults() {}
  async cleanupResources() {}
  dispose() {}
}`,
  "@powersync/web/lib/db/NavigatorTriggerClaimManager.js":
    "export const NAVIGATOR_TRIGGER_CLAIM_MANAGER = {}",
}

const leftOut: Plugin = {
  name: "left-out-of-packages",
  apply: "build",
  enforce: "pre",
  load: id => {
    const [, path = ""] = /\/node_modules\/(@powersync\/.*)$/.exec(id) ?? []
    return standIns[path] ?? null
  },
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

const ownSocket: Plugin = {
  name: "own-socket",
  config: () => ({
    resolve: {
      alias: {
        "@powersync/shared-internals/websockets": fileURLToPath(
          new URL("../src/data/sync/syncSocket.ts", import.meta.url),
        ),
      },
    },
  }),
}

export const leanPackages = (): Plugin[] => [leftOut, countedIconKeys, ownSocket]
