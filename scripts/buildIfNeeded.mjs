// Builds before the start, unless nothing has changed since the last build. With the name of a command
// it builds only that, and only if it is missing: a server may be running, and restoring a backup must
// not wait for a whole build.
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
  console.log(
    "Building the application, which takes about a minute and 1.2 GB of memory. For a smaller machine, see the README …",
  )
  run("npm run build")
}
