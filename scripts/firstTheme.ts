import { fileURLToPath } from "node:url"
import { build } from "esbuild"
import type { Plugin } from "vite"

const entry = fileURLToPath(new URL("../src/app/startup/firstTheme.ts", import.meta.url))

/** Everything else runs only after the first paint, so this one script is written into the page. */
export const firstTheme = (): Plugin => ({
  name: "first-theme",
  transformIndexHtml: async html => {
    const { outputFiles } = await build({
      entryPoints: [entry],
      bundle: true,
      minify: true,
      format: "iife",
      target: "es2022",
      write: false,
    })
    // The browser looks for the charset at the very beginning.
    const script = `<script>${outputFiles[0]!.text.trim()}</script>`
    return html.replace(/<meta charset[^>]*>/, charset => `${charset}\n    ${script}`)
  },
})
