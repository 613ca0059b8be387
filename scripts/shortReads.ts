import type { Plugin } from "vite"

/** For each module of the sync client: the text that is replaced, and the new one. */
const changes = {
  "wa-sqlite/DatabaseServer.js": [
    "execute: async (token, sql, params) => {",
    `execute: async (token, sql, params) => {
      if (token === null) {
        const lease = await this.#inner.acquireConnection();
        try {
          requireOpen();
          return await lease.use(db => db.execute(sql, params));
        } finally {
          await lease.returnLease();
        }
      }`,
  ],
  "wa-sqlite/DatabaseClient.js": [
    "async refreshSchema() {",
    `get reader() {
      return new ClientLockContext(this.#connection, null);
    }
    async refreshSchema() {`,
  ],
  "AsyncWebAdapter.js": [
    "async refreshSchema() {",
    `async getAll(sql, params) {
      return (await this.state).writer.reader.getAll(sql, params);
    }
    async getOptional(sql, params) {
      return (await this.state).writer.reader.getOptional(sql, params);
    }
    async get(sql, params) {
      return (await this.state).writer.reader.get(sql, params);
    }
    async refreshSchema() {`,
  ],
} as const

/**
 * Reads with one message to the database's worker. The original sends three: it takes the database,
 * reads, and gives it back. On a busy machine the page handles an answer only after the keys that are
 * typed meanwhile, and during that time the database would be closed to everybody, also to the words
 * that are to be saved.
 */
export const shortReads = (): Plugin => ({
  name: "short-reads",
  apply: "build",
  transform(code, id) {
    const file = Object.keys(changes).find(name => id.endsWith(`/db/adapters/${name}`))
    if (!file) return null
    const [from, to] = changes[file as keyof typeof changes]
    // The page and the worker must agree, so the build can't leave out one of the changes.
    if (!code.includes(from)) this.error(`${file} sends its reads in another way than before`)
    return { code: code.replace(from, to), map: null }
  },
})
