// Finds out whether the build is newer than everything that it is made from.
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

/** The settings that a build reads from the environment. */
const settings = () =>
  JSON.stringify(
    Object.entries(process.env)
      .filter(([name]) => name.startsWith("VITE_"))
      .sort(),
  )

/**
 * The time of the newest change below a path. Folders count too, since deleting a
 * file changes only its folder.
 */
const newestChange = path => {
  const found = statSync(path)
  const within = found.isDirectory() ? readdirSync(path) : []
  return Math.max(found.mtimeMs, ...within.map(name => newestChange(join(path, name))))
}

/** Marks the build as complete. This is the last step, so that a failed build is repeated. */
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
