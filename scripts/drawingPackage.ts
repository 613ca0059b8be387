/** Serves the drawing canvas's fonts from our own address, and leaves out what it must not load. */
import { createReadStream, readdirSync, readFileSync } from "node:fs"
import { fileURLToPath } from "node:url"
import type { Plugin } from "vite"

const source = fileURLToPath(
  new URL("../node_modules/@excalidraw/excalidraw/dist/prod/", import.meta.url),
)
const fonts = `${source}fonts/`
const folder = "drawing/fonts/"
/** Fifty more come with the package; the service worker would fetch each of them in advance. */
const locales: ReadonlySet<string> = new Set(["en", "zh-CN", "zh-TW"])
/** Where it looks for what our own server lacks; its own name and version follow. */
const outsideFonts = /`https:\/\/[\w.]+\/(?=\$\{\w+\.PKG_NAME)/
/** It brings a second, older Mermaid. Pasted diagram texts stay texts without it. */
const converter = "@excalidraw/mermaid-to-excalidraw"
const fontCutter = "./subset-shared.chunk.js"
const wholeFonts = fileURLToPath(
  new URL("../src/outline/kinds/diagram/wholeFonts.ts", import.meta.url),
)
/** Would cut fonts too. */
const worker = "./subset-worker.chunk.js"
const workerCheck = /=typeof Worker<"u"/
const leftOut = "\0left-out-of-drawings"
const leftOutConverter = "\0left-out-converter"

export const drawingPackage = (): Plugin => ({
  name: "drawing-package",
  enforce: "pre",
  resolveId: id => {
    if (id === converter) return leftOutConverter
    if (id === fontCutter) return wholeFonts
    const [, locale] = /^\.\/locales\/([a-zA-Z-]+)-[0-9A-Z]{8}\.js$/.exec(id) ?? []
    return (locale && !locales.has(locale)) || id === worker ? leftOut : null
  },
  load: id => {
    if (id === leftOut) return "export default {}"
    return id === leftOutConverter
      ? "export const parseMermaidToExcalidraw = async () => { throw new Error('not in this build') }"
      : null
  },
  transform: (code, id) =>
    id.includes("/@excalidraw/excalidraw/dist/") && outsideFonts.test(code)
      ? {
          code: code
            .replace(outsideFonts, "location.origin+`/app/drawing/none/")
            .replace(workerCheck, "=false"),
          map: null,
        }
      : null,
  // Not below assets/, where the service worker would fetch all 13 MB in advance.
  generateBundle() {
    for (const path of readdirSync(fonts, { recursive: true, encoding: "utf8" })) {
      if (!path.endsWith(".woff2")) continue
      this.emitFile({
        type: "asset",
        fileName: folder + path.replaceAll("\\", "/"),
        source: readFileSync(fonts + path),
      })
    }
  },
  configureServer: server => {
    server.middlewares.use(`/app/${folder}`, ({ url = "" }, response) => {
      createReadStream(fonts + url.slice(1).replaceAll("..", ""))
        .on("error", () => response.writeHead(404).end())
        .pipe(response)
    })
  },
})
