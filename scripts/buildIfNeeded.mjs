// Builds before the start, unless nothing has changed since the last time.
import { spawnSync } from "node:child_process"
import { fileURLToPath } from "node:url"
import { isBuildCurrent } from "./buildStamp.mjs"

const root = fileURLToPath(new URL("..", import.meta.url))

if (!isBuildCurrent(root)) {
  console.log("Building the application, which takes about a minute …")
  const { status } = spawnSync("npm run build", { cwd: root, shell: true, stdio: "inherit" })
  process.exitCode = status ?? 1
}
