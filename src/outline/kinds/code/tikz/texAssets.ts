/** The files that the TeX engine starts with, unpacked. */

/** The engine's memory after it has read its format, its code, and the packages of TeX. */
export type PackedAssets = Readonly<Record<"core" | "wasm" | "files", ArrayBuffer>>

export interface TexAssets {
  readonly core: Uint8Array
  readonly module: WebAssembly.Module
  readonly files: ReadonlyMap<string, Uint8Array>
}

/** It may arrive unpacked, where the server says how it is packed. */
const unpack = async (buffer: ArrayBuffer): Promise<Uint8Array<ArrayBuffer>> => {
  const bytes = new Uint8Array(buffer)
  if (bytes[0] !== 0x1f || bytes[1] !== 0x8b) return bytes
  const stream = new Blob([bytes]).stream().pipeThrough(new DecompressionStream("gzip"))
  return new Uint8Array(await new Response(stream).arrayBuffer())
}

const blockSize = 512

const readTar = (tar: Uint8Array): Map<string, Uint8Array> => {
  const files = new Map<string, Uint8Array>()
  const decoder = new TextDecoder()
  for (let at = 0; at + blockSize <= tar.length; ) {
    const text = (from: number, to: number) =>
      decoder.decode(tar.subarray(at + from, at + to)).split("\0")[0]!
    const name = text(0, 100)
    if (!name) break
    const size = Number.parseInt(text(124, 136), 8) || 0
    const type = text(156, 157)
    const prefix = text(345, 500)
    const start = at + blockSize
    if (type === "0" || type === "") {
      const path = prefix ? `${prefix}/${name}` : name
      files.set(path.replace(/^\.\//, ""), tar.subarray(start, start + size))
    }
    at = start + Math.ceil(size / blockSize) * blockSize
  }
  return files
}

export const prepareTexAssets = async ({
  core,
  wasm,
  files,
}: PackedAssets): Promise<TexAssets> => ({
  core: await unpack(core),
  module: await WebAssembly.compile(await unpack(wasm)),
  files: readTar(await unpack(files)),
})
