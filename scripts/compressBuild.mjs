// Compresses what the server sends, and says how much script a page loads before its first note can
// be edited. `--accept` makes today's sizes the ones that later builds are compared with.
import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { promisify } from "node:util"
import { brotliCompress, constants } from "node:zlib"

const budgetKb = 350

const root = fileURLToPath(new URL("..", import.meta.url))
/** APP_DIR names a build elsewhere, for whoever works beside others. */
const app = process.env.APP_DIR ?? join(root, "dist/app")
const acceptedFile = join(root, "scripts/scriptSizes.json")

/** Loaded by the worker that holds the database, and one of the languages. */
const alsoLoaded = [
  "worker",
  "OPFSCoopSyncVFS",
  "FacadeVFS",
  "wa-sqlite",
  "syncSocket",
  "_texts_en",
]

const compress = promisify(brotliCompress)

/** Answers the compressed size. */
const compressFile = async path => {
  const content = readFileSync(join(app, path))
  const packed = await compress(content, {
    params: { [constants.BROTLI_PARAM_SIZE_HINT]: content.length },
  })
  writeFileSync(join(app, `${path}.br`), packed)
  return packed.length
}

const paths = readdirSync(app, { recursive: true })
  .map(path => path.replaceAll("\\", "/"))
  .filter(path => /\.(?:js|css|html|svg|wasm|json|webmanifest)$/.test(path))
  // Versions of the database for other browser storages, which nobody loads.
  .filter(path => !/mc-wa-sqlite|wa-sqlite-async/.test(path))
  .filter(path => path !== "version.json" && statSync(join(app, path)).size > 1000)
const sizes = new Map(await Promise.all(paths.map(async path => [path, await compressFile(path)])))

const { files, parts } = JSON.parse(readFileSync(join(app, "../scriptParts.json"), "utf8"))
const kb = size => Math.round(size / 100) / 10
const sum = numbers => numbers.reduce((total, size) => total + size, 0)

const started = sum(files.map(path => sizes.get(path) ?? 0))
// The build holds two equal copies of some, for the page and for the worker; only one is loaded.
const others = alsoLoaded.map(name => {
  const path = [...sizes.keys()].find(
    path => /^assets\/(.*)-[\w-]{8}\.js$/.exec(path)?.[1] === name,
  )
  if (!path) throw new Error(`The build has no script ${name} any more: what is loaded instead?`)
  return sizes.get(path)
})
const share = started / sum(Object.values(parts))
const now = Object.fromEntries([
  ...Object.entries(parts).map(([owner, size]) => [owner, kb(size * share)]),
  ["workers and texts", kb(sum(others))],
])
const total = kb(started + sum(others))

if (process.argv.includes("--accept")) {
  const sorted = Object.entries(now).sort(([, a], [, b]) => b - a)
  writeFileSync(acceptedFile, `${JSON.stringify(Object.fromEntries(sorted), null, 2)}\n`)
}

console.log(`Script before the first note can be edited: ${total} kB of ${budgetKb} kB`)
if (total > budgetKb) {
  process.exitCode = 1
  const accepted = JSON.parse(readFileSync(acceptedFile, "utf8"))
  const grown = Object.entries(now)
    .map(([owner, size]) => [owner, size - (accepted[owner] ?? 0)])
    .filter(([, growth]) => growth >= 1)
    .sort(([, a], [, b]) => b - a)
  for (const [owner, growth] of grown) console.log(`  ${owner}: ${growth.toFixed(1)} kB more`)
  if (!grown.length) {
    const largest = Object.entries(now).sort(([, a], [, b]) => b - a)
    for (const [owner, size] of largest.slice(0, 15)) console.log(`  ${owner}: ${size} kB`)
  }
}
