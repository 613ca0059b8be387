// Bundles the server's own code; its packages stay in node_modules.
import { fileURLToPath } from "node:url"
import { build } from "esbuild"
import { stampBuild } from "./buildStamp.mjs"

await build({
  // Packages are read and written in threads, which start from files beside the server's.
  entryPoints: [
    "server/main.ts",
    "server/backup.ts",
    "server/restore.ts",
    "server/password.ts",
    "server/imports/importWorker.ts",
    "server/exports/exportWorker.ts",
  ],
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

stampBuild(fileURLToPath(new URL("..", import.meta.url)))
