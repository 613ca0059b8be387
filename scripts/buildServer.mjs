// Bundles the server's own code, or only the command whose name is given.
// Packages stay in node_modules.
import { fileURLToPath } from "node:url"
import { build } from "esbuild"
import { stampBuild } from "./buildStamp.mjs"

const all = [
  "server/main.ts",
  "server/backup.ts",
  "server/restore.ts",
  "server/password.ts",
  // The server's threads and processes start from these files.
  "server/accounts/passwordWorker.ts",
  "server/imports/importProcess.ts",
  "server/exports/exportProcess.ts",
]

const [, , command] = process.argv

await build({
  entryPoints: command ? [`server/${command}.ts`] : all,
  entryNames: "[name]",
  outdir: "dist/server",
  bundle: true,
  platform: "node",
  target: "node20",
  format: "esm",
  packages: "external",
  sourcemap: true,
  logLevel: "warning",
})

if (!command) stampBuild(fileURLToPath(new URL("..", import.meta.url)))
