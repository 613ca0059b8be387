/** Puts modules that load together into one file, since every further file costs a request. */
import { fileURLToPath } from "node:url"

interface ModuleGraph {
  getModuleInfo(id: string): {
    readonly code: string | null
    readonly importedIds: readonly string[]
    readonly dynamicallyImportedIds: readonly string[]
  } | null
}

type Modules = ReadonlySet<string>

/** For each module, all modules that it needs at once. */
const closures = new Map<string, Modules>()
const closureOf = (graph: ModuleGraph, start: string): Modules => {
  const known = closures.get(start)
  if (known) return known
  const found = new Set([start])
  for (const id of found) {
    for (const imported of graph.getModuleInfo(id)?.importedIds ?? []) found.add(imported)
  }
  closures.set(start, found)
  return found
}

const inApp = (path: string) => fileURLToPath(new URL(`../src/app/${path}`, import.meta.url))

/** In the order in which they load. A module that two of them need goes into the first. */
const firstFiles = {
  start: inApp("main.ts"),
  application: inApp("startup/boot.ts"),
  noteSections: inApp("startup/noteSections.ts"),
} as const

/**
 * These keep files of their own, since a page may need them in its first second: the menus and panels of
 * the frame, what keys open, and what notes often have in them.
 */
const neededSoon =
  /\/app\/frame\/|\/(?:FirstSyncScreen|Toaster|SearchDialog|NewNoteForm|FindBar|QuickAdd|ImageBlock|TableBlock|TabsBlock)\.tsx$/

/** In characters of code. Larger components keep files of their own. */
const largestPart = 120_000

/** The many small screens and dialogs that the page loads together as soon as the browser is idle. */
const findLater = (graph: ModuleGraph): Modules => {
  const placed = new Set(Object.values(firstFiles).flatMap(start => [...closureOf(graph, start)]))
  const opened = [...placed]
    .flatMap(id => graph.getModuleInfo(id)?.dynamicallyImportedIds ?? [])
    .filter(id => !placed.has(id))
  const isLater = (id: string) => id.endsWith(".tsx") && !neededSoon.test(id)
  for (const id of opened) {
    if (!isLater(id)) for (const needed of closureOf(graph, id)) placed.add(needed)
  }
  const later = new Set<string>()
  for (const id of opened.filter(isLater)) {
    const own = [...closureOf(graph, id)].filter(needed => !placed.has(needed))
    const codes = own.map(needed => graph.getModuleInfo(needed)?.code ?? "")
    if (codes.join("").length <= largestPart) for (const needed of own) later.add(needed)
  }
  return later
}

let later: Modules | undefined

export const chunks = {
  groups: [
    ...Object.entries(firstFiles).map(([name, start], index) => ({
      name: (id: string, graph: ModuleGraph) => (closureOf(graph, start).has(id) ? name : null),
      debugName: name,
      priority: 9 - index,
    })),
    {
      name: (id: string, graph: ModuleGraph) => {
        later ??= findLater(graph)
        return later.has(id) ? "later" : null
      },
      debugName: "later",
      // Otherwise it would take in the modules that others need sooner.
      includeDependenciesRecursively: false,
    },
  ],
}
