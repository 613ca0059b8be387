import { fileURLToPath } from "node:url"
import { build } from "esbuild"
import type { Plugin } from "vite"

const scriptOf = async (name: string): Promise<string> => {
  const { outputFiles } = await build({
    entryPoints: [fileURLToPath(new URL(`../src/app/startup/${name}.ts`, import.meta.url))],
    bundle: true,
    minify: true,
    format: "iife",
    target: "es2022",
    write: false,
  })
  return `<script>${outputFiles[0]!.text.trim()}</script>`
}

/** Everything else runs only after the first paint, so these scripts are written into the page. */
export const pageScripts = (): Plugin => ({
  name: "page-scripts",
  transformIndexHtml: async html => {
    const scripts = await Promise.all(["firstTheme", "firstWords"].map(scriptOf))
    // The browser looks for the charset at the very beginning. Behind a style sheet the scripts would wait
    // for that, and an empty page may be painted meanwhile, which somebody presses to write.
    return html.replace(/<meta charset[^>]*>/, charset => [charset, ...scripts].join("\n    "))
  },
})
