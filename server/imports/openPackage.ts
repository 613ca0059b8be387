/**
 * Reads an uploaded zip file that anybody may have made: damaged, endless when unpacked, or with names
 * that lead elsewhere. Nothing of it is ever written under its own name.
 */
import type { Readable } from "node:stream"
import { buffer } from "node:stream/consumers"
import { crc32 } from "node:zlib"
import { type Entry, openPromise, type ZipFile } from "yauzl"
import type { ImportReason } from "#settings/import/importSources.ts"

/** Why a package can't be imported, in a code for which devices have a text. */
export class PackageRefused extends Error {
  override name = "PackageRefused"
  readonly reason: ImportReason

  constructor(reason: ImportReason) {
    super(reason)
    this.reason = reason
  }
}

const limits = {
  files: 100_000,
  bytes: 4 * 1024 ** 3,
  /** Text rarely shrinks to a tenth, and small files of blanks do no harm. */
  ratio: 100,
  unsuspiciousBytes: 64 * 1024 ** 2,
}

export interface PackageFile {
  readonly path: string
  readonly size: number
  /** Epoch milliseconds. */
  readonly changedAt: number
  /** Fails at the end when the bytes aren't those that were packed. */
  chunks(): AsyncIterable<Buffer>
  read(): Promise<Buffer>
}

export interface ImportPackage {
  readonly files: ReadonlyMap<string, PackageFile>
  close(): void
}

async function* readEntry(zip: ZipFile, entry: Entry): AsyncGenerator<Buffer> {
  let sum = 0
  try {
    const stream: Readable = await zip.openReadStreamPromise(entry)
    for await (const chunk of stream as AsyncIterable<Buffer>) {
      sum = crc32(chunk, sum)
      yield chunk
    }
  } catch {
    throw new PackageRefused("bad_zip")
  }
  if (sum !== entry.crc32) throw new PackageRefused("bad_zip")
}

const listFiles = async (zip: ZipFile, packedBytes: number): Promise<Map<string, PackageFile>> => {
  const files = new Map<string, PackageFile>()
  let bytes = 0
  if (zip.entryCount > limits.files) throw new PackageRefused("too_many_files")
  for await (const entry of zip.eachEntry()) {
    const { fileName, uncompressedSize: size } = entry
    if (fileName.endsWith("/") || fileName.startsWith("__MACOSX/")) continue
    bytes += size
    if (bytes > limits.bytes) throw new PackageRefused("too_large")
    if (bytes > limits.unsuspiciousBytes && bytes > packedBytes * limits.ratio) {
      throw new PackageRefused("suspicious_compression")
    }
    if (entry.isEncrypted()) throw new PackageRefused("bad_zip")
    const path = fileName.normalize("NFC")
    if (files.has(path)) continue
    files.set(path, {
      path,
      size,
      changedAt: entry.getLastModDate().getTime(),
      chunks: () => readEntry(zip, entry),
      read: () => buffer(readEntry(zip, entry)),
    })
  }
  return files
}

export const openPackage = async (path: string, packedBytes: number): Promise<ImportPackage> => {
  const zip = await openPromise(path, { autoClose: false }).catch(() => {
    throw new PackageRefused("not_zip")
  })
  try {
    const files = await listFiles(zip, packedBytes)
    if (files.size === 0) throw new PackageRefused("empty_package")
    return { files, close: () => zip.close() }
  } catch (error) {
    zip.close()
    if (error instanceof PackageRefused) throw error
    const isUnsafe = /^(?:absolute path|invalid relative path|invalid characters)/.test(
      (error as Error).message,
    )
    throw new PackageRefused(isUnsafe ? "unsafe_path" : "bad_zip")
  }
}
