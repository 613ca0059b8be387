/** Runs TeX on one document after another, and answers with drawings or logs. */
import * as engine from "node-tikzjax/dist/library.js"
import { dviToSvg } from "./dviToSvg.ts"
import { tfmData } from "./texMetrics.ts"
import type { TexAnswer, TexJob } from "./tikzEngine.ts"

// The files that the TeX engine starts with, unpacked

/**
 * The three files that the engine needs, compressed: its memory after starting, its code, and the
 * TeX packages.
 */
type PackedAssets = Readonly<Record<"core" | "wasm" | "files", ArrayBuffer>>

interface TexAssets {
  readonly core: Uint8Array
  readonly module: WebAssembly.Module
  readonly files: ReadonlyMap<string, Uint8Array>
}

/**
 * Decompresses the file, unless the browser has done so already because of the server's headers.
 */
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

const prepareTexAssets = async ({ core, wasm, files }: PackedAssets): Promise<TexAssets> => ({
  core: await unpack(core),
  module: await WebAssembly.compile(await unpack(wasm)),
  files: readTar(await unpack(files)),
})

/**
 * The engine's version of TikZ omits the definitions of patterns, so this writes them into the
 * drawing.
 */
const withPatterns = String.raw`\makeatletter
\def\keep@defs#1#2{\special{dvisvgm:raw <defs>#2</defs>}}
\AtBeginDocument{\let\pgf@sys@svg@make@defs\keep@defs}
\makeatother
`

const readOutput = (): Uint8Array | null => {
  try {
    return engine.readFileSync("input.dvi")
  } catch {
    return null
  }
}

const runTex = async ({ core, module, files }: TexAssets, input: string): Promise<TexAnswer> => {
  const log: string[] = []
  const print = console.log
  engine.deleteEverything()
  engine.setShowConsole()
  // The engine prints its log to the console.
  console.log = (line: unknown) => log.push(String(line))
  try {
    engine.writeFileSync("input.tex", new TextEncoder().encode(withPatterns + input))
    const memory = new WebAssembly.Memory({ initial: engine.pages, maximum: engine.pages })
    new Uint8Array(memory.buffer).set(core)
    engine.setMemory(memory.buffer)
    engine.setInput(" input.tex \n\\end\n")
    engine.setFileLoader(async path => {
      const file = files.get(path.replace(/^\/tex_files\//, ""))
      if (!file) throw new Error(`no ${path}`)
      return file
    })
    const { exports } = await WebAssembly.instantiate(module, {
      library: engine as unknown as WebAssembly.ModuleImports,
      env: { memory },
    })
    await engine.executeAsync(exports)
    const output = readOutput()
    return output ? { svg: dviToSvg(output, tfmData) } : { log }
  } catch (error) {
    return { log: [`! ${error instanceof Error ? error.message : String(error)}`] }
  } finally {
    console.log = print
    engine.deleteEverything()
  }
}

let giveAssets: (assets: TexAssets) => void
const assets = new Promise<TexAssets>(resolve => {
  giveAssets = resolve
})

const prepare = async (packed: PackedAssets): Promise<void> => {
  try {
    giveAssets(await prepareTexAssets(packed))
    postMessage({ type: "ready" })
  } catch (error) {
    postMessage({ type: "failed", message: String(error) })
  }
}

addEventListener("message", async ({ data }: MessageEvent<PackedAssets | TexJob>) => {
  if (!("id" in data)) return void prepare(data)
  // Jobs never overlap, since the page waits for each answer.
  postMessage({ id: data.id, ...(await runTex(await assets, data.input)) })
})
