/** Directories for files that stay on this device. */
import { areFilesInIndexedDb } from "../open/storagePlace.ts"
import { openIndexedDbDirectory } from "./indexedDbDirectory.ts"

export interface FileDirectory {
  /** Fails with the file system's own error when there is no such file. */
  read(name: string): Promise<File>
  /** Replaces the file as a whole: after a failure the old one is still there. */
  write(name: string, content: Blob): Promise<void>
  remove(name: string): Promise<void>
  list(): Promise<readonly string[]>
}

type DirectoryOpener = (name: string) => Promise<FileDirectory>

/** Uses the browser's private file system, which only this application can see. */
const openPrivateDirectory: DirectoryOpener = async name => {
  const root = await navigator.storage.getDirectory()
  const directory = await root.getDirectoryHandle(name, { create: true })
  const remove = (file: string) => directory.removeEntry(file)
  return {
    read: async file => (await directory.getFileHandle(file)).getFile(),
    write: async (file, content) => {
      const handle = await directory.getFileHandle(file, { create: true })
      try {
        // If the stream breaks off, the file keeps its old content.
        await content.stream().pipeTo(await handle.createWritable())
      } catch (error) {
        const written = await handle.getFile().catch(() => null)
        if (written?.size === 0) await remove(file).catch(() => {})
        throw error
      }
    },
    remove,
    list: async () => {
      const names: string[] = []
      for await (const file of directory.keys()) names.push(file)
      return names
    },
  }
}

let opener: DirectoryOpener = async name =>
  areFilesInIndexedDb() ? openIndexedDbDirectory(name) : openPrivateDirectory(name)

/** For tests and for browsers without a private file system. */
export const setDirectoryOpener = (next: DirectoryOpener): void => {
  opener = next
}

/** Opens the directory, and makes it if needed. */
export const openDirectory: DirectoryOpener = name => opener(name)
