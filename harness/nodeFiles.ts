import { randomUUID } from "node:crypto"
import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises"
import { join } from "node:path"
import type { FileDirectory } from "#data/assets/fileDirectories.ts"

const likeBrowser = (error: NodeJS.ErrnoException) => {
  throw error.code === "ENOENT" ? new DOMException("no such file", "NotFoundError") : error
}

/** Stands for the browser's private file system; the files lie in the directory of the device. */
export const openNodeDirectory = async (device: string, name: string): Promise<FileDirectory> => {
  const directory = join(device, name)
  await mkdir(directory, { recursive: true })
  return {
    read: async file => {
      const path = join(directory, file)
      const bytes = await readFile(path).catch(likeBrowser)
      return new File([bytes], file, { lastModified: (await stat(path)).mtimeMs })
    },
    write: async (file, content) => {
      // Two tabs may write the same file at once.
      const part = join(directory, `${file}.${randomUUID()}`)
      await writeFile(part, new Uint8Array(await content.arrayBuffer()))
      await rename(part, join(directory, file))
    },
    remove: file => rm(join(directory, file)),
    list: () => readdir(directory),
  }
}
