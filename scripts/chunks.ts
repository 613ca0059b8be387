/** Puts modules that load together into one file, since every further file costs a request. */
import { fileURLToPath } from "node:url"

interface ModuleGraph {
  getModuleInfo(id: string): { readonly importedIds: readonly string[] } | null
}

/** For each module, all modules that it needs at once. */
const closures = new Map<string, ReadonlySet<string>>()
const closureOf = (graph: ModuleGraph, start: string): ReadonlySet<string> => {
  const known = closures.get(start)
  if (known) return known
  const found = new Set([fileURLToPath(new URL(`../src/app/${start}`, import.meta.url))])
  for (const id of found) {
    for (const imported of graph.getModuleInfo(id)?.importedIds ?? []) found.add(imported)
  }
  closures.set(start, found)
  return found
}

/** In the order in which they load. A module that two of them need goes into the first. */
const together = {
  start: "main.ts",
  application: "startup/boot.ts",
  noteSections: "startup/noteSections.ts",
} as const

export const chunks = {
  groups: Object.entries(together).map(([name, start], index) => ({
    name: (id: string, graph: ModuleGraph) => (closureOf(graph, start).has(id) ? name : null),
    debugName: name,
    priority: 9 - index,
  })),
}
