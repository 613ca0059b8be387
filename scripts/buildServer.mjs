// Bundles the server's own code; its packages stay in node_modules.
import { fileURLToPath } from "node:url"
import { build } from "esbuild"
import { stampBuild } from "./buildStamp.mjs"

await build({
  // Imports read their packages in a thread of its own, which starts from a file beside the server's.
  entryPoints: ["server/main.ts", "server/imports/importWorker.ts"],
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
