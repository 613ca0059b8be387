import tailwindcss from "@tailwindcss/vite"
import react from "@vitejs/plugin-react"
import { defineConfig } from "vite"
import { chunks } from "./scripts/chunks.ts"
import { pagePolicy } from "./scripts/contentPolicy.ts"
import { drawingPackage } from "./scripts/drawingPackage.ts"
import { emojiFiles } from "./scripts/emojiFiles.ts"
import { firstScript } from "./scripts/firstScript.ts"
import { fullDiskInIndexedDb } from "./scripts/fullDiskInIndexedDb.ts"
import { licenseNotices } from "./scripts/licenseNotices.ts"
import { noStackAtStart } from "./scripts/noStackAtStart.ts"
import { offlineBuild } from "./scripts/offlineBuild.ts"
import { pageScripts } from "./scripts/pageScripts.ts"
import { preloadApplication } from "./scripts/preloadApplication.ts"
import { quickDatabaseFiles } from "./scripts/quickDatabaseFiles.ts"
import { texEngine } from "./scripts/texEngine.ts"
import { textsByLanguage } from "./scripts/textsByLanguage.ts"
import { wholeDatabaseWorker } from "./scripts/wholeDatabaseWorker.ts"

export default defineConfig({
  root: "src/app",
  base: "/app/",
  publicDir: "../../public",
  plugins: [
    noStackAtStart(),
    textsByLanguage(),
    drawingPackage(),
    react(),
    tailwindcss(),
    emojiFiles(),
    texEngine(),
    pageScripts(),
    preloadApplication(),
    licenseNotices(),
    offlineBuild(),
    firstScript(),
    pagePolicy(),
  ],
  build: {
    outDir: "../../dist/app",
    emptyOutDir: true,
    target: "es2023",
    // What has to stay small is watched by scripts/checkFirstScript.mjs.
    chunkSizeWarningLimit: Number.POSITIVE_INFINITY,
    // Each file that the page announces before it imports it costs the page some milliseconds.
    modulePreload: {
      resolveDependencies: (_file, files, { hostType }) => (hostType === "js" ? [] : files),
    },
    rollupOptions: {
      output: { codeSplitting: chunks },
      // On a busy machine it would explain how to build faster.
      checks: { bundlerTimings: false },
    },
  },
  // The sync client brings workers and WebAssembly that must be taken as they are.
  optimizeDeps: { exclude: ["@powersync/web", "@journeyapps/wa-sqlite"] },
  worker: {
    format: "es",
    plugins: () => [quickDatabaseFiles(), fullDiskInIndexedDb(), wholeDatabaseWorker()],
  },
})
