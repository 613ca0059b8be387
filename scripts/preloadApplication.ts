import type { Plugin, Rollup } from "vite"

/** The page's own script only asks for it once it runs, which is late on a slow connection. */
export const isApplication = ({ name, type }: Rollup.OutputAsset | Rollup.OutputChunk): boolean =>
  type === "chunk" && name === "application"

export const preloadApplication = (): Plugin => ({
  name: "preload-application",
  apply: "build",
  transformIndexHtml: {
    order: "post",
    handler: (_html, { bundle = {} }) =>
      Object.values(bundle)
        .filter(isApplication)
        .map(({ fileName }) => ({
          tag: "link",
          attrs: { rel: "modulepreload", crossorigin: true, href: `/app/${fileName}` },
          injectTo: "head",
        })),
  },
})
