/** Folders of files that belong to this device alone. */
export interface FileFolder {
  /** Fails with the file system's own error when there is no such file. */
  read(name: string): Promise<File>
  /** Replaces the file as a whole: after a failure the old one is still there. */
  write(name: string, content: Blob): Promise<void>
  remove(name: string): Promise<void>
  list(): Promise<readonly string[]>
}

type FolderOpener = (name: string) => Promise<FileFolder>

/** In the part of the browser's file system that only this application sees. */
const openPrivateFolder: FolderOpener = async name => {
  const root = await navigator.storage.getDirectory()
  const folder = await root.getDirectoryHandle(name, { create: true })
  const remove = (file: string) => folder.removeEntry(file)
  return {
    read: async file => (await folder.getFileHandle(file)).getFile(),
    write: async (file, content) => {
      const handle = await folder.getFileHandle(file, { create: true })
      try {
        // A stream that breaks off aborts the writing, which leaves the file as it was.
        await content.stream().pipeTo(await handle.createWritable())
      } catch (error) {
        const left = await handle.getFile().catch(() => null)
        if (left?.size === 0) await remove(file).catch(() => {})
        throw error
      }
    },
    remove,
    list: async () => {
      const names: string[] = []
      for await (const file of folder.keys()) names.push(file)
      return names
    },
  }
}

let opener = openPrivateFolder

/** For places that have no such file system. */
export const setFolderOpener = (next: FolderOpener): void => {
  opener = next
}

/** Makes the folder when there is none yet. */
export const openFolder: FolderOpener = name => opener(name)
