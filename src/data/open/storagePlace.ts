/**
 * Notes and files lie in the browser's private file system, or in IndexedDB where there is none. A
 * device keeps the place that it began with: notes in the other one would seem to be lost.
 */
import { hasBrowserFiles } from "#shared/lib/browserFiles.ts"
import { isNewDevice } from "../account/accountSwitch.ts"
import { storedText } from "../prefs/localValues.ts"

/** Which part of the data is in IndexedDB on this device. */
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

/** Must be awaited before the database is first used. Takes no time on a device that has notes. */
export const chooseStoragePlace = async (): Promise<void> => {
  if (isNewDevice && moved !== "all" && !(await hasBrowserFiles())) move("all")
}

export const isDatabaseInIndexedDb = (): boolean => moved === "all"

/** Before version 26, Safari lets only workers write to files, not pages. */
export const areFilesInIndexedDb = (): boolean => {
  if (moved === null && !("createWritable" in FileSystemFileHandle.prototype)) move("files")
  return moved !== null
}
