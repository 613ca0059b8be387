/** Writes the licences of everything in the build into a file beside the page. */
import { appendFileSync, readdirSync, readFileSync } from "node:fs"
import { join, resolve } from "node:path"
import { fileURLToPath } from "node:url"
import type { Plugin } from "vite"

const fileName = "licenses.txt"

const root = fileURLToPath(new URL("..", import.meta.url))

const readPackage = (folder: string) =>
  JSON.parse(readFileSync(join(folder, "package.json"), "utf8")) as {
    readonly version: string
    readonly license?: string
    readonly dependencies?: Readonly<Record<string, string>>
  }

const noticeOf = (name: string): string => {
  const folder = join(root, "node_modules", name)
  const { version, license } = readPackage(folder)
  const texts = readdirSync(folder)
    .filter(file => /^(?:licen[cs]e|copying|notice)/i.test(file))
    .map(file => `\n${readFileSync(join(folder, file), "utf8").trim()}\n`)
  return `\n## ${name} - ${version} (${license})\n${texts.join("")}`
}

export const licenseNotices = (): Plugin => {
  let file = ""
  return {
    name: "license-notices",
    apply: "build",
    // Lists the packages whose code is in the scripts.
    config: () => ({ build: { license: { fileName } } }),
    configResolved: ({ root: source, build }) => {
      file = resolve(source, build.outDir, fileName)
    },
    // Adds all other packages. They provide fonts, styles and data, or belong to the server.
    writeBundle: () => {
      const known = readFileSync(file, "utf8")
      const others = Object.keys(readPackage(root).dependencies ?? {}).filter(
        name => !known.includes(`\n## ${name} - `),
      )
      const fonts = readFileSync(join(root, "public/fonts/LICENSE.txt"), "utf8")
      appendFileSync(file, `${others.map(noticeOf).join("")}\n## Reading fonts\n\n${fonts}`)
    },
  }
}
