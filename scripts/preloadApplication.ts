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
 * asked for like any other script. Otherwise it reads all of it anew, and each function on its first call.
 */
const likeAnyScript = { rel: "preload", as: "script" }

export const preloadApplication = (): Plugin => ({
  name: "preload-application",
  apply: "build",
  transformIndexHtml: {
    order: "post",
    handler: (page, { bundle = {} }) => {
      const html = page.replaceAll('rel="modulepreload"', 'rel="preload" as="script"')
      const files = Object.values(bundle)
      const links = (how: { rel: string; as?: string }, isWanted: (file: BuiltFile) => boolean) =>
        files.filter(isWanted).map(({ fileName }) => ({
          tag: "link",
          attrs: { ...how, crossorigin: true, href: `/app/${fileName}` },
          injectTo: "head" as const,
        }))
      // What the application needs at once would only be asked for once that has been read.
      const needed = new Set(
        files.flatMap(file => (isApplication(file) ? (file as Rollup.OutputChunk).imports : [])),
      )
      const isNew = ({ fileName }: BuiltFile) => needed.has(fileName) && !html.includes(fileName)
      const tags = [
        ...links(likeAnyScript, file => isApplication(file) || isNew(file)),
        ...links(likeAnyScript, isNoteSections),
        ...links({ rel: "prefetch" }, isDatabasePart),
      ]
      return { html, tags }
    },
  },
})
