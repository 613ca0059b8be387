// Builds before the start, unless nothing has changed since the last time. With the name of a file: only when
// that is missing, so that a command that belongs to a running server leaves its build alone.
import "./checkNode.mjs"
import { spawnSync } from "node:child_process"
import { existsSync } from "node:fs"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { isBuildCurrent } from "./buildStamp.mjs"

const root = fileURLToPath(new URL("..", import.meta.url))

const [, , file] = process.argv

if (file ? !existsSync(join(root, file)) : !isBuildCurrent(root)) {
  console.log("Building the application, which takes about a minute …")
  const { status } = spawnSync("npm run build", { cwd: root, shell: true, stdio: "inherit" })
  process.exitCode = status ?? 1
}
