/**
 * Reads an uploaded zip file. Anybody can have made it: it may be damaged, unpack to an endless size, or
 * have paths that lead elsewhere. No file is ever written under its name in the package.
 */
import { createReadStream, fstatSync, openSync, readSync } from "node:fs"
import type { Readable } from "node:stream"
import { crc32, inflateRawSync } from "node:zlib"
import { Entry, fromRandomAccessReaderPromise, RandomAccessReader, type ZipFile } from "yauzl"
import type { ImportReason } from "#exchange/importSources.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { measureJson } from "../fairness/measureJson.ts"

/** A package that can't be imported. Devices have a text for each reason. */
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
  /** The largest unpacked size, as a multiple of the packed one. Text rarely shrinks to a tenth. */
  ratio: 100,
  unsuspiciousBytes: 64 * 1024 ** 2,
}

export interface PackageFile {
  readonly path: string
  readonly size: number
  /** Epoch milliseconds. */
  readonly changedAt: number
  /** Throws at the end if the checksum is wrong. */
  chunks(): AsyncIterable<Buffer>
  read(): Promise<Buffer>
}

export interface ImportPackage {
  readonly files: ReadonlyMap<string, PackageFile>
}

/**
 * Reads without waiting, since the import has a process of its own. With a wait for each of ten thousand
 * notes, an import would take minutes on a busy machine.
 */
class PackageReader extends RandomAccessReader {
  readonly #path: string
  readonly #file: number
  readonly size: number

  constructor(path: string) {
    super()
    this.#path = path
    this.#file = openSync(path, "r")
    this.size = fstatSync(this.#file).size
  }

  override read(
    bytes: Buffer,
    offset: number,
    length: number,
    position: number,
    tell: (error: Error | null, length?: number) => void,
  ): void {
    tell(null, readSync(this.#file, bytes, offset, length, position))
  }

  override _readStreamForRange(start: number, end: number): Readable {
    return createReadStream(this.#path, { start, end: end - 1 })
  }

  readAt(position: number, length: number): Buffer {
    const bytes = Buffer.allocUnsafe(length)
    return bytes.subarray(0, readSync(this.#file, bytes, 0, length, position))
  }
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

const stored = 0
const deflated = 8

const readWhole = async (zip: ZipFile, reader: PackageReader, entry: Entry): Promise<Buffer> => {
  const { compressionMethod: method, compressedSize, uncompressedSize: size } = entry
  try {
    const { fileDataStart } = await zip.readLocalFileHeaderPromise(entry, { minimal: true })
    const packed = reader.readAt(fileDataStart, compressedSize)
    const bytes =
      method === deflated ? inflateRawSync(packed, { maxOutputLength: Math.max(1, size) }) : packed
    const isWhole = bytes.length === size && crc32(bytes) === entry.crc32
    if (isWhole && (method === deflated || method === stored)) return bytes
  } catch {}
  throw new PackageRefused("bad_zip")
}

/** Only the members that are needed to read a file. The others can hold gigabytes in a malicious package. */
const placeOf = ({
  relativeOffsetOfLocalHeader,
  compressionMethod,
  compressedSize,
  uncompressedSize,
  crc32: sum,
}: Entry): Entry =>
  Object.assign(new Entry(), {
    relativeOffsetOfLocalHeader,
    compressionMethod,
    compressedSize,
    uncompressedSize,
    crc32: sum,
    generalPurposeBitFlag: 0,
  })

const listFiles = async (
  zip: ZipFile,
  reader: PackageReader,
): Promise<Map<string, PackageFile>> => {
  const files = new Map<string, PackageFile>()
  let bytes = 0
  if (zip.entryCount > limits.files) throw new PackageRefused("too_many_files")
  for await (const entry of zip.eachEntry()) {
    const { fileName, uncompressedSize: size } = entry
    if (fileName.endsWith("/") || fileName.startsWith("__MACOSX/")) continue
    bytes += size
    if (bytes > limits.bytes) throw new PackageRefused("too_large")
    if (bytes > limits.unsuspiciousBytes && bytes > reader.size * limits.ratio) {
      throw new PackageRefused("suspicious_compression")
    }
    if (entry.isEncrypted()) throw new PackageRefused("bad_zip")
    const path = fileName.normalize("NFC")
    if (files.has(path)) continue
    const place = placeOf(entry)
    files.set(path, {
      path,
      size,
      changedAt: entry.getLastModDate().getTime(),
      chunks: () => readEntry(zip, place),
      read: () => readWhole(zip, reader, place),
    })
  }
  return files
}

/** Opens a package. It is closed when the import's process ends. */
export const openPackage = async (path: string): Promise<ImportPackage> => {
  const reader = new PackageReader(path)
  const zip = await fromRandomAccessReaderPromise(reader, reader.size, {
    autoClose: false,
  }).catch(() => {
    throw new PackageRefused("not_zip")
  })
  try {
    const files = await listFiles(zip, reader)
    if (files.size === 0) throw new PackageRefused("empty_package")
    return { files }
  } catch (error) {
    if (error instanceof PackageRefused) throw error
    const isUnsafe = /^(?:absolute path|invalid relative path|invalid characters)/.test(
      (error as Error).message,
    )
    throw new PackageRefused(isUnsafe ? "unsafe_path" : "bad_zip")
  }
}

/** The most values in a JSON text. The largest drawing has fewer. */
const mostValues = 8_000_000

/** The deepest nesting. SQLite reads a thousand levels, and a row adds some. */
const deepest = 1010

/** Parses a JSON text. Null if it isn't JSON, or so large that the server could run out of memory. */
export const parsePackedJson = (text: string, most = mostValues): unknown => {
  const isSmall = text.length <= deepest
  return isSmall || measureJson(most, deepest).add(Buffer.from(text)) ? parseJsonText(text) : null
}
