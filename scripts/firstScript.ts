/** Writes down which modules are in the first script, for `checkFirstScript.mjs`. */
import { mkdirSync, writeFileSync } from "node:fs"
import { dirname, resolve } from "node:path"
import { gzipSync } from "node:zlib"
import type { Plugin, Rollup } from "vite"
import { defaultLanguage } from "../src/model/i18n/languages.ts"
import { isApplication } from "./preloadApplication.ts"
import { textsPrefix } from "./textsByLanguage.ts"

/** The package that a module belongs to, or its layer in our own code. */
const ownerOf = (id: string): string =>
  /.*node_modules\/((?:@[^/]+\/)?[^/]+)/.exec(id)?.[1] ??
  /\/src\/((?:core|shared|model)\/[^/]+|[^/]+)/.exec(id)?.[1] ??
  "other"

const startingChunks = (bundle: Rollup.OutputBundle): readonly Rollup.OutputChunk[] => {
  const names = new Set<string>()
  const add = (name: string) => {
    const file = bundle[name]
    if (file?.type !== "chunk" || names.has(name)) return
    names.add(name)
    file.imports.forEach(add)
  }
  for (const file of Object.values(bundle)) {
    if (isApplication(file) || (file.type === "chunk" && file.isEntry)) add(file.fileName)
    // A page begins with the texts of one language; all of them are about as long.
    if (file.name === `${textsPrefix}${defaultLanguage}`) add(file.fileName)
  }
  return [...names].map(name => bundle[name] as Rollup.OutputChunk)
}

export const firstScript = (): Plugin => {
  let file = ""
  return {
    name: "first-script",
    apply: "build",
    configResolved: ({ root, build }) => {
      file = resolve(root, build.outDir, "../firstScript.json")
    },
    generateBundle: (_options, bundle) => {
      const chunks = startingChunks(bundle)
      const code = new Map<string, string[]>()
      for (const [id, module] of chunks.flatMap(chunk => Object.entries(chunk.modules))) {
        const owner = ownerOf(id)
        code.set(owner, [...(code.get(owner) ?? []), module.code ?? ""])
      }
      const parts = [...code].map(([owner, texts]) => [owner, gzipSync(texts.join("\n")).length])
      const record = {
        files: chunks.map(chunk => chunk.fileName),
        parts: Object.fromEntries(parts),
      }
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, JSON.stringify(record))
    },
  }
}
