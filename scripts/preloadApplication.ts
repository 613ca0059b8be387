import type { Plugin, Rollup } from "vite"

type BuiltFile = Rollup.OutputAsset | Rollup.OutputChunk

/** The page's own script only asks for it once it runs, which is late on a slow connection. */
export const isApplication = ({ name, type }: BuiltFile): boolean =>
  type === "chunk" && name === "application"

/** The first note waits for it. */
const isNoteSections = ({ name, type }: BuiltFile): boolean =>
  type === "chunk" && name === "noteSections"

const databaseParts = /\/(?:worker|wa-sqlite|websockets)-[\w-]{8}\.(?:js|wasm)$/

/**
 * The worker of the device database asks for its parts one after another. The page has the same parts
 * for itself and never uses them: only a worker's count as assets.
 */
const isDatabasePart = ({ fileName, type }: BuiltFile): boolean =>
  type === "asset" && databaseParts.test(fileName)

/**
 * Chromium keeps scripts compiled from one visit to the next, but uses that for a module only when it was
 * asked for like any other script. On a first visit it is faster to let it read modules as they arrive.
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
      // What the application needs at once would only be asked for once that has been read.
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
          // Behind a style sheet it would wait for that.
          .replace(
            /<meta charset[^>]*>/,
            charset => `${charset}\n    ${askForFiles(scripts, parts)}`,
          )
      )
    },
  },
})
