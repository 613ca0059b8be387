/** Serves the fonts of the drawing canvas from our own address, and leaves out parts that must not load. */
import { createReadStream, readdirSync, readFileSync } from "node:fs"
import { fileURLToPath } from "node:url"
import type { Plugin } from "vite"

const source = fileURLToPath(
  new URL("../node_modules/@excalidraw/excalidraw/dist/prod/", import.meta.url),
)
const fonts = `${source}fonts/`
const folder = "drawing/fonts/"
/** The package has fifty more languages, and the service worker would download all of them in advance. */
const locales: ReadonlySet<string> = new Set(["en", "zh-CN", "zh-TW"])
/**
 * The address from which the package loads fonts that our server doesn't have.
 * Its name and version follow.
 */
const outsideFonts = /`https:\/\/[\w.]+\/(?=\$\{\w+\.PKG_NAME)/
/** This converter contains a second, older Mermaid. Without it, pasted texts of diagrams stay texts. */
const converter = "@excalidraw/mermaid-to-excalidraw"
const fontCutter = "./subset-shared.chunk.js"
const wholeFonts = fileURLToPath(
  new URL("../src/outline/kinds/diagram/wholeFonts.ts", import.meta.url),
)
/** This worker reduces fonts, which the page doesn't need. */
const worker = "./subset-worker.chunk.js"
const workerCheck = /=typeof Worker<"u"/
const omitted = "\0left-out-of-drawings"
const omittedConverter = "\0left-out-converter"

export const drawingPackage = (): Plugin => ({
  name: "drawing-package",
  enforce: "pre",
  resolveId: id => {
    if (id === converter) return omittedConverter
    if (id === fontCutter) return wholeFonts
    const [, locale] = /^\.\/locales\/([a-zA-Z-]+)-[0-9A-Z]{8}\.js$/.exec(id) ?? []
    return (locale && !locales.has(locale)) || id === worker ? omitted : null
  },
  load: id => {
    if (id === omitted) return "export default {}"
    return id === omittedConverter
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
  // Not below assets/, since the service worker would download all 13 MB in advance.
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
