// Tells whether the build is newer than everything that it is made of.
import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"

const sources = [
  "package.json",
  "package-lock.json",
  "public",
  "scripts",
  "server",
  "src",
  "tsconfig.json",
  "vite.config.ts",
]

const stampOf = root => join(root, "dist/built.json")

/** Those that a build takes from the environment. */
const settings = () =>
  JSON.stringify(
    Object.entries(process.env)
      .filter(([name]) => name.startsWith("VITE_"))
      .sort(),
  )

/** A folder changes when a file in it goes. */
const newestChange = path => {
  const found = statSync(path)
  const within = found.isDirectory() ? readdirSync(path) : []
  return Math.max(found.mtimeMs, ...within.map(name => newestChange(join(path, name))))
}

/** The last step of a build, so that one that failed is made again. */
export const stampBuild = root => writeFileSync(stampOf(root), settings())

export const isBuildCurrent = root => {
  const stamp = stampOf(root)
  const builtAt = statSync(stamp, { throwIfNoEntry: false })?.mtimeMs
  return (
    builtAt !== undefined &&
    readFileSync(stamp, "utf8") === settings() &&
    sources.every(path => newestChange(join(root, path)) <= builtAt)
  )
}
