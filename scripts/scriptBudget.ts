/** Watches over how much script a page loads before its first note can be edited. */
import { readFileSync, writeFileSync } from "node:fs"
import { fileURLToPath } from "node:url"
import { gzipSync } from "node:zlib"
import type { Plugin, Rollup } from "vite"

const budgetKb = 350
const recordFile = fileURLToPath(new URL("scriptSizes.json", import.meta.url))

/** Kilobytes, compressed, of each package and of each layer of our own. */
type Sizes = Readonly<Record<string, number>>

const ownerOf = (id: string): string =>
  /.*node_modules\/((?:@[^/]+\/)?[^/]+)/.exec(id)?.[1] ??
  /\/src\/((?:core|shared|model|outline)\/[^/]+|[^/]+)/.exec(id)?.[1] ??
  "other"

const kb = (code: string): number => gzipSync(code).length / 1000

const startingChunks = (bundle: Rollup.OutputBundle): readonly Rollup.OutputChunk[] => {
  const names = new Set<string>()
  const add = (name: string) => {
    const file = bundle[name]
    // Skips imports that aren't chunks of this bundle, and ends the recursion where chunks import
    // each other.
    if (file?.type !== "chunk" || names.has(name)) return
    names.add(name)
    // Only static imports are followed; chunks behind a dynamic import() load later and don't
    // count.
    file.imports.forEach(add)
  }
  for (const file of Object.values(bundle)) {
    if (file.type === "chunk" && file.isEntry) add(file.fileName)
  }
  return [...names].map(name => bundle[name] as Rollup.OutputChunk)
}

/** The parts share the chunks' real size by what each would take alone. */
const sizesByOwner = (chunks: readonly Rollup.OutputChunk[]): Sizes => {
  const code = new Map<string, string[]>()
  for (const chunk of chunks) {
    for (const [id, module] of Object.entries(chunk.modules)) {
      const owner = ownerOf(id)
      code.set(owner, [...(code.get(owner) ?? []), module.code ?? ""])
    }
  }
  // Joins an owner's modules before compressing, so repetition between them is counted as it would
  // be in one file.
  const alone = [...code].map(([owner, parts]) => [owner, kb(parts.join("\n"))] as const)
  const total = chunks.reduce((sum, chunk) => sum + kb(chunk.code), 0)
  // Parts compress differently alone than inside their chunks. If they take 60 and 40 alone but
  // the chunks take 80, the share is 0.8 and they are listed with 48 and 32.
  const share = total / alone.reduce((sum, [, size]) => sum + size, 0)
  // Rounded to a tenth, so owners below 0.05 kB become 0 and drop out.
  return Object.fromEntries(
    alone
      .map(([owner, size]) => [owner, Math.round(size * share * 10) / 10] as const)
      .filter(([, size]) => size > 0)
      .sort(([, a], [, b]) => b - a),
  )
}
console.log(budgetKb, recordFile, readFileSync, writeFileSync)

export const scriptBudget = (): Plugin => ({
  name: "script-budget",
  apply: "build",
  generateBundle(_options, bundle) {
    console.log(sizesByOwner(startingChunks(bundle)))
  },
})
