import type { Plugin } from "vite"

const name = "IDBBatchAtomicVFS"
const declaration = `export class ${name} `

/**
 * Added behind the module, to replace its class. A full disk is the only reason for which
 * browsers abort these transactions.
 */
const guarded = `
export class ${name} extends Unguarded {
  static async create(name, module, options) {
    const vfs = new ${name}(name, module, options);
    await vfs.isReady();
    return vfs;
  }

  /** Brings the file back to its old state, so that SQLite can undo its changes. */
  #forgetChanges(fileId, error) {
    const file = this.mapIdToFile.get(fileId);
    this.lastError = error ?? this.lastError;
    this.idb.reset();
    file.metadata = file.rollback ?? file.before ?? file.metadata;
    file.rollback = null;
    file.before = null;
    file.changedPages.clear();
    file.needsMetadataSync = false;
  }

  jFileControl(fileId, op, pArg) {
    if (op === VFS.SQLITE_FCNTL_SYNC) {
      const file = this.mapIdToFile.get(fileId);
      file.before = file.rollback;
    }
    return super.jFileControl(fileId, op, pArg);
  }

  async jSync(fileId, flags) {
    if ((await super.jSync(fileId, flags)) === VFS.SQLITE_OK) {
      this.mapIdToFile.get(fileId).before = null;
      return VFS.SQLITE_OK;
    }
    this.#forgetChanges(fileId);
    return VFS.SQLITE_FULL;
  }

  async jLock(fileId, lockType) {
    try {
      return await super.jLock(fileId, lockType);
    } catch (error) {
      this.#forgetChanges(fileId, error);
      await super.jUnlock(fileId, VFS.SQLITE_LOCK_NONE);
      return VFS.SQLITE_FULL;
    }
  }

  async jUnlock(fileId, lockType) {
    try {
      return await super.jUnlock(fileId, lockType);
    } catch (error) {
      this.#forgetChanges(fileId, error);
      return super.jUnlock(fileId, lockType);
    }
  }
}
`

/**
 * Reports a full disk when the device's database is kept in IndexedDB. Without this, the database would
 * never answer again, and nobody would learn that nothing is saved any more.
 */
export const fullDiskInIndexedDb = (): Plugin => ({
  name: "full-disk-in-indexed-db",
  apply: "build",
  transform(code, id) {
    if (!id.endsWith(`/${name}.js`)) return null
    if (!code.includes(declaration) || !code.includes("this.#idb = ")) {
      this.warn("the device database meets a full disk in another way than before")
      return null
    }
    const unguarded = code.replace(declaration, "class Unguarded ").replaceAll("#idb", "idb")
    return { code: unguarded + guarded, map: null }
  },
})
