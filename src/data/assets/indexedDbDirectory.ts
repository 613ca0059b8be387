const databaseName = "plenk-os-files"
const storeName = "files"

/**
 * A file under the key [directory, name]. It is stored as bytes, since private windows of Safari
 * can't store files.
 */
interface StoredFile {
  readonly content: ArrayBuffer
  readonly lastModified: number
}

const openDatabase = (): Promise<IDBDatabase> =>
  new Promise((resolve, reject) => {
    const request = indexedDB.open(databaseName, 1)
    request.onupgradeneeded = () => request.result.createObjectStore(storeName)
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })

/**
 * Opens the database for each request, since phones cut the connections of pages in the background.
 */
const run = async <Result>(
  mode: IDBTransactionMode,
  ask: (store: IDBObjectStore) => IDBRequest<Result>,
): Promise<Result> => {
  const database = await openDatabase()
  try {
    return await new Promise((resolve, reject) => {
      const transaction = database.transaction(storeName, mode)
      const request = ask(transaction.objectStore(storeName))
      transaction.oncomplete = () => resolve(request.result)
      transaction.onabort = () => reject(transaction.error)
    })
  } finally {
    database.close()
  }
}

/** Keeps files in IndexedDB, for browsers whose file system a page can't write to. */
export const openIndexedDbDirectory = (directory: string) => ({
  read: async (name: string) => {
    const file = await run<StoredFile | undefined>("readonly", files =>
      files.get([directory, name]),
    )
    if (!file) throw new DOMException(`no file ${name}`, "NotFoundError")
    return new File([file.content], name, { lastModified: file.lastModified })
  },
  write: async (name: string, blob: Blob) => {
    const file: StoredFile = { content: await blob.arrayBuffer(), lastModified: Date.now() }
    await run("readwrite", files => files.put(file, [directory, name]))
  },
  remove: (name: string) => run("readwrite", files => files.delete([directory, name])),
  list: async () => {
    // In IndexedDB's order arrays come after all strings, so this range holds every name.
    const range = IDBKeyRange.bound([directory], [directory, []])
    const keys = await run("readonly", files => files.getAllKeys(range))
    return keys.map(key => (key as string[])[1]!)
  },
})
