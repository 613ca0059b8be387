/** Runs TeX on one document after the other and answers with drawings. */
import * as engine from "node-tikzjax/dist/library.js"
import { dviToSvg } from "./dviToSvg.ts"
import { type PackedAssets, prepareTexAssets, type TexAssets } from "./texAssets.ts"
import { tfmData } from "./texMetrics.ts"
import type { TexAnswer, TexJob } from "./tikzEngine.ts"

/** The engine's TikZ leaves the definitions of patterns out; this writes them into the drawing. */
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
  // The engine takes the console for its terminal.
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
  // The page sends the next job only after the answer to this one.
  postMessage({ id: data.id, ...(await runTex(await assets, data.input)) })
})
