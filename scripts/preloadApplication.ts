import type { Plugin, Rollup } from "vite"

type BuiltFile = Rollup.OutputAsset | Rollup.OutputChunk

/**
 * The application's script is preloaded, since the page asks for it only when its own script runs. That
 * is late on a slow connection.
 */
export const isApplication = ({ name, type }: BuiltFile): boolean =>
  type === "chunk" && name === "application"

/** The script that draws the sections of a note. The first note waits for it. */
const isNoteSections = ({ name, type }: BuiltFile): boolean =>
  type === "chunk" && name === "noteSections"

const databaseParts = /\/(?:worker|wa-sqlite|websockets)-[\w-]{8}\.(?:js|wasm)$/

/**
 * A part of the device's database. Its worker would ask for the parts one after another. Only the
 * worker's copies are assets; the page has the same parts, but never uses them.
 */
const isDatabasePart = ({ fileName, type }: BuiltFile): boolean =>
  type === "asset" && databaseParts.test(fileName)

/**
 * Asks for the files of the first scripts. Chromium keeps compiled scripts between visits, but uses
 * them for a module only if it was requested like any other script. On a first visit, it is faster to
 * let the browser read modules as they arrive.
 */
const askForFiles = (
  scripts: readonly string[],
  databaseParts: readonly string[],
): string => `<script>
{
  const ask = (rel, files, as) => {
    for (const file of files) {
      const href = "/app/" + file
      document.head.append(Object.assign(document.createElement("link"), { rel, as, crossOrigin: "", href }))
    }
  }
  const isKept = navigator.serviceWorker?.controller
  ask(isKept ? "preload" : "modulepreload", ${JSON.stringify(scripts)}, "script")
  if (!isKept) ask("prefetch", ${JSON.stringify(databaseParts)}, "")
}
</script>`

export const preloadApplication = (): Plugin => ({
  name: "preload-application",
  apply: "build",
  transformIndexHtml: {
    order: "post",
    handler: (page, { bundle = {} }) => {
      const files = Object.values(bundle)
      // The browser would ask for the application's own imports only after reading it.
      const needed = new Set(
        files.flatMap(file => (isApplication(file) ? (file as Rollup.OutputChunk).imports : [])),
      )
      const scripts = files
        .filter(file => needed.has(file.fileName) || isApplication(file) || isNoteSections(file))
        .map(({ fileName }) => fileName)
      const parts = files.filter(isDatabasePart).map(({ fileName }) => fileName)
      return (
        page
          .replace(/ *<link rel="modulepreload"[^>]*>\n?/g, "")
          // Placed before the style sheet, since it would otherwise wait for that.
          .replace(
            /<meta charset[^>]*>/,
            charset => `${charset}\n    ${askForFiles(scripts, parts)}`,
          )
      )
    },
  },
})
