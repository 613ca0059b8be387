/**
 * Serves the emoji and their names in our languages below /app/emojibase/, in
 * builds and while developing.
 */

import { readFileSync } from "node:fs"
import { createRequire } from "node:module"
import type { Plugin } from "vite"

const packaged = createRequire(import.meta.url)

const paths = ["en", "zh", "zh-hant"].flatMap(language =>
  ["data.json", "messages.json"].map(name => `${language}/${name}`),
)

/** The members that the application reads. With all others, the files would be three times as large. */
const readMembers = ["hexcode", "emoji", "label", "tags", "group", "order", "version"]

const fileSource = (path: string): string => {
  const data: unknown = JSON.parse(readFileSync(packaged.resolve(`emojibase-data/${path}`), "utf8"))
  return JSON.stringify(data, Array.isArray(data) ? readMembers : null)
}

export const emojiFiles = (): Plugin => ({
  name: "emoji-files",
  generateBundle() {
    for (const path of paths) {
      this.emitFile({ type: "asset", fileName: `emojibase/${path}`, source: fileSource(path) })
    }
  },
  configureServer: ({ middlewares }) => {
    middlewares.use("/app/emojibase/", ({ url = "" }, response, next) => {
      const path = paths.find(each => url === `/${each}`)
      if (!path) return next()
      response.setHeader("Content-Type", "application/json")
      response.end(fileSource(path))
    })
  },
})
