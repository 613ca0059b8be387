import { readFile } from "node:fs/promises"
import { dirname, join } from "node:path"
import { fileURLToPath } from "node:url"
import { compileFunction } from "node:vm"
import { build, type Plugin } from "esbuild"

/**
 * The device's code keeps state in its modules, since every page is a process. To have several
 * pages in one test, the code is bundled once, and run for each page with its own globals.
 */
export type ClientModules = typeof import("./clientModules.ts")

const folder = dirname(fileURLToPath(import.meta.url))

type Change = readonly [file: string, from: string | RegExp, to: string]

/** How the versions before and after this one differ from it: each release adds a column. */
const changes: Readonly<Record<PageVersion, readonly Change[]>> = {
  own: [],
  earlier: [
    ["syncedTables", '"import_job_id",', ""],
    ["schemaStatements", /schemaVersion = (\d+)/, "schemaVersion = $1 - 1"],
  ],
  later: [
    ["syncedTables", '"import_job_id",', '"import_job_id", "mood",'],
    ["syncedTables", "class_id: text,", "class_id: text, mood: optionalText,"],
    ["schemaStatements", /schemaVersion = (\d+)/, "schemaVersion = $1 + 1"],
  ],
}

export type PageVersion = "own" | "earlier" | "later"

const asVersion = (version: PageVersion): Plugin => ({
  name: "version",
  setup: ({ onLoad }) => {
    for (const file of new Set(changes[version].map(([name]) => name))) {
      onLoad({ filter: new RegExp(`/${file}\\.ts$`) }, async ({ path }) => {
        let contents = await readFile(path, "utf8")
        for (const [name, from, to] of changes[version]) {
          if (name !== file) continue
          if (contents.replace(from, to) === contents) throw new Error(`${file} has no ${from}`)
          contents = contents.replace(from, to)
        }
        return { contents, loader: "ts" }
      })
    }
  },
})

const bundle = async (version: PageVersion) => {
  const entry = join(folder, "clientModules.ts")
  const result = await build({
    entryPoints: [entry],
    bundle: true,
    write: false,
    metafile: true,
    format: "cjs",
    platform: "node",
    packages: "external",
    target: "node20",
    // Code that is run in this way can't import further modules by itself.
    supported: { "dynamic-import": false },
    sourcemap: "inline",
    plugins: [asVersion(version)],
    logLevel: "silent",
  })
  const packages = new Map<string, unknown>()
  const [output] = Object.values(result.metafile.outputs)
  for (const { path, external } of output?.imports ?? []) {
    if (external) packages.set(path, await import(path))
  }
  return { code: result.outputFiles[0]!.text, packages }
}

const bundled: Partial<Record<PageVersion, ReturnType<typeof bundle>>> = {}

export const runModules = async (
  globals: Record<string, unknown>,
  version: PageVersion = "own",
): Promise<ClientModules> => {
  bundled[version] ??= bundle(version)
  const { code, packages } = await bundled[version]
  const page: object = Object.create(globalThis)
  Object.assign(page, globals, { globalThis: page })
  const module = { exports: {} }
  const scope = {
    ...globals,
    globalThis: page,
    module,
    require: (name: string) => packages.get(name),
  }
  const filename = join(folder, "client.js")
  compileFunction(code, Object.keys(scope), { filename })(...Object.values(scope))
  return module.exports as ClientModules
}
