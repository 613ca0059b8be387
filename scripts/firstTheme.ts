import { fileURLToPath } from "node:url"
import { build } from "esbuild"
import type { Plugin } from "vite"

const entry = fileURLToPath(new URL("../src/app/startup/firstTheme.ts", import.meta.url))

/** Everything else runs only after the first paint, so this one script is written into the page. */
export const firstTheme = (): Plugin => ({
  name: "first-theme",
  transformIndexHtml: async () => {
    const { outputFiles } = await build({
      entryPoints: [entry],
      bundle: true,
      minify: true,
      format: "iife",
      target: "es2022",
      write: false,
    })
    return [{ tag: "script", children: outputFiles[0]!.text.trim(), injectTo: "head-prepend" }]
  },
})
