// Bundles the server's own code; its packages stay in node_modules.
import { fileURLToPath } from "node:url"
import { build } from "esbuild"
import { stampBuild } from "./buildStamp.mjs"

await build({
  entryPoints: ["server/main.ts"],
  outfile: "dist/server/main.js",
  bundle: true,
  platform: "node",
  target: "node20",
  format: "esm",
  packages: "external",
  sourcemap: true,
  logLevel: "warning",
})

stampBuild(fileURLToPath(new URL("..", import.meta.url)))
