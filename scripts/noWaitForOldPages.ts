import type { Plugin } from "vite"

const removal = "await root.removeEntry(entry.name, { recursive: true });"

/**
 * Where the browser still holds another page of ours for the way back, the device database can't remove
 * that page's temporary files. It would take this for a failure and begin anew after a whole second; the
 * files go with the next page.
 */
export const noWaitForOldPages = (): Plugin => ({
  name: "no-wait-for-old-pages",
  apply: "build",
  transform(code, id) {
    if (!id.endsWith("/OPFSCoopSyncVFS.js")) return null
    if (!code.includes(removal)) this.warn("the device database no longer removes old files")
    return { code: code.replace(removal, removal.replace(";", ".catch(() => {});")), map: null }
  },
})
