import { dirname, join } from "node:path"
import { fileURLToPath } from "node:url"
import { compileFunction } from "node:vm"
import { build } from "esbuild"

/**
 * The device's code keeps state in its modules, since every page is a process. To have several
 * pages in one test, the code is bundled once, and run for each page with its own globals.
 */
export type ClientModules = typeof import("./clientModules.ts")

const folder = dirname(fileURLToPath(import.meta.url))

const bundle = async () => {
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
    logLevel: "silent",
  })
  const packages = new Map<string, unknown>()
  const [output] = Object.values(result.metafile.outputs)
  for (const { path, external } of output?.imports ?? []) {
    if (external) packages.set(path, await import(path))
  }
  return { code: result.outputFiles[0]!.text, packages }
}

let bundled: ReturnType<typeof bundle> | null = null

export const runModules = async (globals: Record<string, unknown>): Promise<ClientModules> => {
  bundled ??= bundle()
  const { code, packages } = await bundled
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
