/*
 * Checks where notes and files are kept, depending on whether the browser grants its private file
 * system. Each `open` stands for a new page: the module is loaded afresh, while the replaced
 * localStorage keeps what earlier pages of the same test chose.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"

const open = async (getDirectory: () => Promise<unknown>) => {
  // The module reads the stored choice once, when it is loaded. Without the reset a second import
  // would return the first page's state.
  vi.resetModules()
  vi.stubGlobal("navigator", { storage: { getDirectory } })
  vi.stubGlobal("FileSystemFileHandle", class {})
  const place = await import("./storagePlace.ts")
  await place.chooseStoragePlace()
  return place
}
const refuse = async () => {
  throw new DOMException("no files in private windows", "SecurityError")
}
const allow = async () => ({})

beforeEach(() => {
  const stored = new Map<string, string>()
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
    removeItem: (key: string) => stored.delete(key),
  })
})
afterEach(() => vi.unstubAllGlobals())

test("a device without files begins in IndexedDB, and stays there when it gets files", async () => {
  expect((await open(refuse)).isDatabaseInIndexedDb()).toBe(true)
  const later = await open(allow)
  expect([later.isDatabaseInIndexedDb(), later.areFilesInIndexedDb()]).toEqual([true, true])
})

test("notes that are in files are looked for nowhere else", async () => {
  expect((await open(allow)).isDatabaseInIndexedDb()).toBe(false)
  // With an owner stored the device no longer counts as new, so a refusal doesn't move its
  // database.
  localStorage.setItem("plenk-os:db-owner", JSON.stringify({ id: "5f0c" }))
  expect((await open(refuse)).isDatabaseInIndexedDb()).toBe(false)
})

test("where pages can't write to files, pictures are in IndexedDB for good", async () => {
  const old = await open(allow)
  expect([old.isDatabaseInIndexedDb(), old.areFilesInIndexedDb()]).toEqual([false, true])
  const updated = await open(allow)
  // The method exists now, but the stored "files" is found first.
  Object.assign(FileSystemFileHandle.prototype, { createWritable: () => {} })
  expect([updated.isDatabaseInIndexedDb(), updated.areFilesInIndexedDb()]).toEqual([false, true])
})
