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

/** Writes these scripts into the page itself, since all others run only after the first paint. */
export const pageScripts = (): Plugin => ({
  name: "page-scripts",
  transformIndexHtml: async html => {
    const scripts = await Promise.all(["firstFiles", "firstTheme", "firstWords"].map(scriptOf))
    // The charset must come first. After a style sheet, the scripts would wait for it, and the browser
    // might paint an empty page that the user already presses.
    return html.replace(/<meta charset[^>]*>/, charset => [charset, ...scripts].join("\n    "))
  },
})
