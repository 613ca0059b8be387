// Checks the order of the layers: a file may import only from its own layer and from those before it.
// No files may import each other in a circle, not even by what they load later.
import { readdirSync, readFileSync } from "node:fs"
import { dirname, join, relative, resolve } from "node:path"
import { fileURLToPath } from "node:url"

const root = resolve(dirname(fileURLToPath(import.meta.url)), "..")

/** The lowest layer comes first. Layers on the same line may import each other. */
const layers = [
  ["shared/lib"],
  ["model"],
  ["exchange"],
  ["data"],
  ["core/navigation"],
  ["shared/controls", "shared/objectDisplay"],
  ["outline/state"],
  ["editor"],
  ["outline"],
  ["objects"],
  ["tasks"],
  ["collections"],
  ["graph"],
  ["guides", "imports", "exports", "history", "health", "print"],
  ["settings"],
  ["app"],
]

/** The server uses what it shares with the application, but nothing of its pages. */
const serverMayImport = new Set(["shared/lib", "model", "exchange"])

/** Packages that only one file may import, so that they can be replaced in one place. */
const ownedPackages = { "@powersync/web": "src/data/sync/webDatabase.ts" }

const flat = layers.flatMap((names, rank) => names.map(name => ({ name, rank })))
// The longest name comes first, since `outline/state` lies inside `outline`.
flat.sort((a, b) => b.name.length - a.name.length)
const layerOf = path => flat.find(layer => path.startsWith(`src/${layer.name}/`))

const sourceFiles = folder =>
  readdirSync(folder, { withFileTypes: true }).flatMap(entry => {
    const path = join(folder, entry.name)
    return entry.isDirectory() ? sourceFiles(path) : /\.tsx?$/.test(path) ? [path] : []
  })

const importPattern =
  /(?:^|[\s;])(?:import|export)\s[^"'`;]*?from\s*["']([^"']+)["']|import\s*\(?\s*["']([^"']+)["']/g

/** The imports of each file. */
const needs = new Map()

const problems = []
for (const file of [...sourceFiles(join(root, "src")), ...sourceFiles(join(root, "server"))]) {
  const from = relative(root, file)
  const isServer = from.startsWith("server/")
  const layer = layerOf(from)
  if (!layer && !isServer) problems.push(`${from}: lies in no layer`)
  const isTest = /\.test\.tsx?$/.test(from)
  const needed = []
  needs.set(from, needed)
  for (const match of readFileSync(file, "utf8").matchAll(importPattern)) {
    const name = match[1] ?? match[2]
    const owner = ownedPackages[name]
    if (owner && from !== owner) problems.push(`${from}: only ${owner} imports ${name}`)
    const target = name.startsWith("#")
      ? `src/${name.slice(1)}`
      : name.startsWith(".")
        ? relative(root, resolve(dirname(file), name))
        : null
    if (!target) continue
    needed.push(target)
    const targetLayer = layerOf(target)
    if (isServer) {
      if (targetLayer && !isTest && !serverMayImport.has(targetLayer.name)) {
        problems.push(`${from}: the server must not import ${targetLayer.name} (${name})`)
      }
      continue
    }
    if (!layer) continue
    if (!targetLayer) {
      // Tests may use the harness, which starts the real server.
      if (!isTest) problems.push(`${from}: imports ${target}, which lies outside the layers`)
    } else if (targetLayer.rank > layer.rank) {
      problems.push(`${from}: ${layer.name} must not import ${targetLayer.name} (${name})`)
    }
  }
}

/** The files that are known to be in no circle. */
const checked = new Set()

const findCircles = (file, way) => {
  const start = way.indexOf(file)
  if (start >= 0) problems.push(`a circle: ${[...way.slice(start), file].join(" → ")}`)
  if (start >= 0 || checked.has(file)) return
  for (const target of needs.get(file) ?? []) findCircles(target, [...way, file])
  checked.add(file)
}
for (const file of needs.keys()) findCircles(file, [])

if (problems.length) {
  console.error(problems.join("\n"))
  process.exit(1)
}
