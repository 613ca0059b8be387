import { createHash } from "node:crypto"
import type { Plugin } from "vite"

const name = "OPFSCoopSyncVFS"
const declaration = `export class ${name} `

/**
 * The hash of the module that this file changes. Another version may prepare more files, so read it
 * again before changing the hash.
 */
const known = "0d733ff90d684e1884c2b14c701c13b6f849c4e4548a5c64f2da4bf12b4fd101"

/**
 * Workers hand the database's files on by a lock. The original makes two mistakes when a worker was
 * ended with its tab:
 * - The browser frees the worker's lock a moment before it closes the worker's files. Instead of
 *   waiting for that, the original fails, and then leaves some of the files open itself, which keeps
 *   every tab from the notes.
 * - If the worker was ended in the middle of a write, a journal tells how to undo the write. The
 *   original looks for a journal only when it opens the database, so a tab that was open already went
 *   on with a broken database.
 */
const corrections: readonly (readonly [string, string])[] = [
  [
    "await persistentFile.fileHandle.createSyncAccessHandle();",
    `await openOnceFree(persistentFile.fileHandle);
    if (suffix) noteWhetherFilled(this.accessiblePaths, file.path + suffix, persistentFile);`,
  ],
  [
    "await Promise.all(DB_RELATED_FILE_SUFFIXES.map(",
    "await finishAll(DB_RELATED_FILE_SUFFIXES.map(",
  ],
]

const correctionTools = `
const openOnceFree = async file => {
  for (;;) {
    try {
      return await file.createSyncAccessHandle();
    } catch (error) {
      if (error.name !== "NoModificationAllowedError") throw error;
      await new Promise(resolve => setTimeout(resolve, 20));
    }
  }
};

const noteWhetherFilled = (filledPaths, path, { accessHandle }) => {
  if (accessHandle.getSize() > 0) filledPaths.add(path);
  else filledPaths.delete(path);
};

const finishAll = async tasks => {
  const results = await Promise.allSettled(tasks);
  const failure = results.find(({ status }) => status === "rejected");
  if (failure) throw failure.reason;
};
`

/**
 * Added behind the module, to replace its class. The original removes old directories, makes ten files
 * one after the other, and only then opens the database. This one makes all files at once, while the
 * worker still reads SQLite, and removes old directories afterwards.
 */
const quick = `
const removeOldDirectories = async root => {
  for await (const { kind, name } of root.values()) {
    if (kind !== "directory" || !name.startsWith(".ahp-")) continue;
    await navigator.locks.request(name, { ifAvailable: true }, async lock => {
      if (lock) await root.removeEntry(name, { recursive: true }).catch(() => {});
    });
  }
};

const makeTemporaryFiles = async () => {
  const root = await navigator.storage.getDirectory();
  const name = ".ahp-" + Math.random().toString(36).slice(2);
  // While another page holds the lock, it still needs the directory.
  const release = await new Promise(resolve => {
    navigator.locks.request(name, () => new Promise(resolve));
  });
  const directory = await root.getDirectoryHandle(name, { create: true });
  const makeFile = async (_, index) => {
    const file = await directory.getFileHandle(index + ".tmp", { create: true });
    return file.createSyncAccessHandle();
  };
  const files = await Promise.all(Array.from({ length: DEFAULT_TEMPORARY_FILES }, makeFile));
  removeOldDirectories(root).catch(() => {});
  return { release, files };
};

// Only this database runs in a worker of its own. All others have shared workers.
let early = "DedicatedWorkerGlobalScope" in globalThis ? makeTemporaryFiles() : null;
early?.catch(() => {});

export class ${name} extends Patient {
  static async create(name, module) {
    const vfs = new ${name}(name, module);
    const making = early ?? makeTemporaryFiles();
    early = null;
    const { release, files } = await making;
    vfs.releaser = release;
    finalizationRegistry.register(vfs, release);
    for (const file of files) vfs.unboundAccessHandles.add(file);
    return vfs;
  }
}
`

export const quickDatabaseFiles = (): Plugin => ({
  name: "quick-database-files",
  apply: "build",
  transform(code, id) {
    if (!id.endsWith(`/${name}.js`)) return null
    if (createHash("sha256").update(code).digest("hex") !== known) {
      this.warn("the device database prepares its files in another way than before")
      return null
    }
    const correct = corrections.reduce((text, [from, to]) => text.replace(from, to), code)
    return {
      code: correct.replace(declaration, "class Patient ") + correctionTools + quick,
      map: null,
    }
  },
})
