import { fileURLToPath } from "node:url"
import { build } from "esbuild"
import type { Plugin } from "vite"
import { isDatabaseWorker } from "./preloadApplication.ts"

const scriptOf = async (name: string, define: Record<string, string> = {}): Promise<string> => {
  const { outputFiles } = await build({
    entryPoints: [fileURLToPath(new URL(`../src/app/startup/${name}.ts`, import.meta.url))],
    bundle: true,
    define,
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
  transformIndexHtml: async (html, { bundle = {} }) => {
    const worker = Object.keys(bundle).find(isDatabaseWorker)
    const [theme, words, database] = await Promise.all([
      scriptOf("firstTheme"),
      scriptOf("firstWords"),
      // The development server has none.
      worker && scriptOf("firstDatabase", { databaseWorkerUrl: JSON.stringify(`/app/${worker}`) }),
    ])
    return (
      html
        // The browser looks for the charset at the very beginning.
        .replace(/<meta charset[^>]*>/, charset => `${charset}\n    ${database ?? ""}${theme}`)
        .replace("</body>", () => `${words}\n  </body>`)
    )
  },
})
