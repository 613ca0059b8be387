/** Writes a file with the version of the build, and a service worker that knows the build's files. */
import { execFileSync } from "node:child_process"
import { createHash } from "node:crypto"
import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs"
import { join, resolve } from "node:path"
import { fileURLToPath } from "node:url"
import { build } from "esbuild"
import type { Plugin } from "vite"
import { buildInfo } from "../src/shared/lib/buildInfo.ts"
import type { WorkerBuild } from "../src/shared/lib/pwa/requestRules.ts"

/** The sync client contains a database for every kind of browser storage. These aren't used. */
const otherDatabases =
  /\/(?:mc-wa-sqlite|wa-sqlite-async|AccessHandlePoolVFS|IDBBatchAtomicVFS|MemoryVFS|OPFSWriteAheadVFS)-/

/** The database for browsers without a file system. */
const indexedDbDatabase = /\/wa-sqlite-async-.*\.wasm$/

/** Files of features that need a connection anyway. */
const onlineOnly = /\/(?:initErrorReporting|pwa-install[^/]*|longNotesWorker)-/

/** Files for the native applications. These contain the whole build and have no service worker. */
const shellsOnly = /\/(?:shellBridge|blockTouch|accountHooks|desktopNavigation)-/

/** The drawing canvas loads with the first drawing, and is kept from then on. */
const drawingTools =
  /\/(?:previewSvg|DrawingCanvas|Assistant-|wholeFonts|image-blob-reduce|pica|(?:en|zh-CN|zh-TW)-[0-9A-Z]{8})-/

/** Larger files belong to features that few people use. They are kept after their first use. */
const largestPrecached = 1_500_000

const isPrecached = (folder: string, path: string): boolean => {
  const excluded = [otherDatabases, onlineOnly, shellsOnly, drawingTools]
  if (excluded.some(each => each.test(path))) return false
  const isPart = /^(?:assets\/.*\.(?:js|css|wasm|woff2)$|emojibase\/|[^/]*$)/.test(path)
  return isPart && statSync(join(folder, path)).size <= largestPrecached
}

/** Files that never come from a cache. */
const alwaysFetched: ReadonlySet<string> = new Set(["version.json", "sw.js", "licenses.txt"])

const describeBuild = (folder: string): WorkerBuild => {
  const paths = readdirSync(folder, { recursive: true, encoding: "utf8" })
    .map(path => path.replaceAll("\\", "/"))
    .filter(path => statSync(join(folder, path)).isFile() && !alwaysFetched.has(path))
    .sort()
  const precache = paths.filter(path => isPrecached(folder, path))
  const hash = createHash("sha256")
  // The names of assets contain a hash of their content. For all other files,
  // the content is hashed here.
  for (const path of precache) {
    hash.update(path)
    if (!path.startsWith("assets/")) hash.update(readFileSync(join(folder, path)))
  }
  return {
    version: `${buildInfo.version}-${hash.digest("hex").slice(0, 12)}`,
    precache,
    precacheWithoutFiles: paths.filter(path => indexedDbDatabase.test(path)),
    assets: paths.filter(path => path.startsWith("assets/")),
  }
}

const bundleWorker = async (folder: string): Promise<void> => {
  await build({
    entryPoints: [fileURLToPath(new URL("../src/app/sw.ts", import.meta.url))],
    outfile: join(folder, "sw.js"),
    bundle: true,
    minify: true,
    target: "es2022",
    banner: { js: `self.__MORVI_SW__=${JSON.stringify(describeBuild(folder))};` },
    logLevel: "warning",
  })
}

const currentCommit = (): string => {
  try {
    return execFileSync("git", ["rev-parse", "--short=12", "HEAD"], {
      encoding: "utf8",
      stdio: ["ignore", "pipe", "ignore"],
    }).trim()
  } catch {
    return ""
  }
}

export const offlineBuild = (): Plugin => {
  /** The minute in which it was made, so that every later build has a higher number. */
  const buildNumber = Math.floor(Date.now() / 60_000)
  let folder = ""
  return {
    name: "offline-build",
    apply: "build",
    config: () => {
      process.env.VITE_COMMIT ||= currentCommit()
      process.env.VITE_BUILD = String(buildNumber)
    },
    configResolved: ({ root, build: { outDir } }) => {
      folder = resolve(root, outDir)
    },
    closeBundle: async () => {
      const { version } = buildInfo
      const record = { build: buildNumber, commit: process.env.VITE_COMMIT ?? "", version }
      writeFileSync(join(folder, "version.json"), JSON.stringify(record))
      await bundleWorker(folder)
    },
  }
}
