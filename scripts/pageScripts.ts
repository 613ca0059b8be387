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
    const [theme, words] = await Promise.all(["firstTheme", "firstWords"].map(scriptOf))
    return (
      html
        // The browser looks for the charset at the very beginning.
        .replace(/<meta charset[^>]*>/, charset => `${charset}\n    ${theme}`)
        // The browser may paint whatever stands before a script, and then somebody presses it.
        .replace("<body>", body => `${body}\n    ${words}`)
    )
  },
})
