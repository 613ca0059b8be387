import type { Plugin, Rollup } from "vite"

type BuiltFile = Rollup.OutputAsset | Rollup.OutputChunk

/** The page's own script only asks for it once it runs, which is late on a slow connection. */
export const isApplication = ({ name, type }: BuiltFile): boolean =>
  type === "chunk" && name === "application"

const databaseParts = /\/(?:worker|wa-sqlite|websockets)-[\w-]{8}\.(?:js|wasm)$/

/**
 * The worker of the device database asks for its parts one after another. The page has the same parts
 * for itself and never uses them: only a worker's count as assets.
 */
const isDatabasePart = ({ fileName, type }: BuiltFile): boolean =>
  type === "asset" && databaseParts.test(fileName)

export const preloadApplication = (): Plugin => ({
  name: "preload-application",
  apply: "build",
  transformIndexHtml: {
    order: "post",
    handler: (html, { bundle = {} }) => {
      const files = Object.values(bundle)
      const links = (rel: string, isWanted: (file: BuiltFile) => boolean) =>
        files.filter(isWanted).map(({ fileName }) => ({
          tag: "link",
          attrs: { rel, crossorigin: true, href: `/app/${fileName}` },
          injectTo: "head" as const,
        }))
      // What the application needs at once would only be asked for once that has been read.
      const needed = new Set(
        files.flatMap(file => (isApplication(file) ? (file as Rollup.OutputChunk).imports : [])),
      )
      const isNew = ({ fileName }: BuiltFile) => needed.has(fileName) && !html.includes(fileName)
      return [
        ...links("modulepreload", file => isApplication(file) || isNew(file)),
        ...links("prefetch", isDatabasePart),
      ]
    },
  },
})
