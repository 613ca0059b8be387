import { randomUUID } from "node:crypto"
import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises"
import { join } from "node:path"
import type { FileDirectory } from "#data/assets/fileDirectories.ts"

const likeBrowser = (error: NodeJS.ErrnoException) => {
  throw error.code === "ENOENT" ? new DOMException("no such file", "NotFoundError") : error
}

/** Replaces the browser's private file system by files in the device's folder. */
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
      // Written under another name first, since two tabs may write the same file.
      const part = join(directory, `${file}.${randomUUID()}`)
      await writeFile(part, new Uint8Array(await content.arrayBuffer()))
      await rename(part, join(directory, file))
    },
    remove: file => rm(join(directory, file)),
    list: () => readdir(directory),
  }
}
