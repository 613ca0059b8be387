/**
 * Notes and files are kept in the browser's private file system, or in IndexedDB where that is refused.
 * A device stays with what it began with: what lies in the one would seem gone in the other.
 */
import { hasBrowserFiles } from "#shared/lib/browserFiles.ts"
import { isNewDevice } from "../account/accountSwitch.ts"
import { storedText } from "../prefs/localValues.ts"

/** What is in IndexedDB here. */
type Moved = "all" | "files"

const stored = storedText("plenk-os:in-indexed-db")

const readMoved = (): Moved | null => {
  const text = stored.read()
  return text === "all" || text === "files" ? text : null
}

let moved = readMoved()

const move = (next: Moved) => {
  moved = next
  stored.write(next)
}

/** To be awaited before the device database is first used; takes no time where there are notes. */
export const chooseStoragePlace = async (): Promise<void> => {
  if (isNewDevice && moved !== "all" && !(await hasBrowserFiles())) move("all")
}

export const isDatabaseInIndexedDb = (): boolean => moved === "all"

/** Safari before 26 lets no page write to a file, but only workers. */
export const areFilesInIndexedDb = (): boolean => {
  if (moved === null && !("createWritable" in FileSystemFileHandle.prototype)) move("files")
  return moved !== null
}
