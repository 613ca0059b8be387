import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises"
import { join } from "node:path"
import type { FileFolder } from "#data/assets/fileFolders.ts"

const likeBrowser = (error: NodeJS.ErrnoException) => {
  throw error.code === "ENOENT" ? new DOMException("no such file", "NotFoundError") : error
}

/** Stands for the browser's private file system; the files lie in the folder of the device. */
export const openNodeFolder = async (device: string, name: string): Promise<FileFolder> => {
  const folder = join(device, name)
  await mkdir(folder, { recursive: true })
  return {
    read: async file => {
      const path = join(folder, file)
      const bytes = await readFile(path).catch(likeBrowser)
      return new File([bytes], file, { lastModified: (await stat(path)).mtimeMs })
    },
    write: async (file, content) => {
      const part = join(folder, `${file}.part`)
      await writeFile(part, new Uint8Array(await content.arrayBuffer()))
      await rename(part, join(folder, file))
    },
    remove: file => rm(join(folder, file)),
    list: () => readdir(folder),
  }
}
