// Builds before the start, unless nothing has changed since the last time. With the name of a command only that
// one, when it is missing: a server may be running, and whoever restores a backup is in a hurry.
import "./checkNode.mjs"
import { spawnSync } from "node:child_process"
import { existsSync } from "node:fs"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { isBuildCurrent } from "./buildStamp.mjs"

const root = fileURLToPath(new URL("..", import.meta.url))

const run = command => {
  const { status } = spawnSync(command, { cwd: root, shell: true, stdio: "inherit" })
  process.exitCode = status ?? 1
}

const [, , command] = process.argv

if (command) {
  const isBuilt = existsSync(join(root, `dist/server/${command}.js`))
  if (!isBuilt) run(`node scripts/buildServer.mjs ${command}`)
} else if (!isBuildCurrent(root)) {
  console.log("Building the application, which takes about a minute …")
  run("npm run build")
}
