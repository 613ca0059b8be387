// Compresses the files that the server sends.
import { createHash } from "node:crypto"
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from "node:fs"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { promisify } from "node:util"
import { brotliCompress, constants } from "node:zlib"

/** `APP_DIR` names a build in another folder. */
const app = process.env.APP_DIR ?? fileURLToPath(new URL("../dist/app", import.meta.url))

const compress = promisify(brotliCompress)

/**
 * A cache by the content of the files. Most of them are the same in the next build, and
 * compressing takes half of its time.
 */
const compressed = fileURLToPath(new URL("../node_modules/.cache/compressed", import.meta.url))
mkdirSync(compressed, { recursive: true })

const compressFile = async path => {
  const content = readFileSync(join(app, path))
  const known = join(compressed, createHash("sha256").update(content).digest("hex"))
  if (existsSync(known)) return copyFileSync(known, join(app, `${path}.br`))
  const params = { [constants.BROTLI_PARAM_SIZE_HINT]: content.length }
  const result = await compress(content, { params })
  writeFileSync(join(app, `${path}.br`), result)
  // Written under another name first, since a build that is stopped must not
  // leave half a file in the cache.
  const part = `${known}.${process.pid}`
  writeFileSync(part, result)
  renameSync(part, known)
}

const paths = readdirSync(app, { recursive: true })
  .map(path => path.replaceAll("\\", "/"))
  .filter(path => /\.(?:js|css|html|svg|wasm|json|webmanifest)$/.test(path))
  // These versions of the database are never loaded.
  .filter(path => !/mc-wa-sqlite/.test(path))
  .filter(path => path !== "version.json" && statSync(join(app, path)).size > 1000)
await Promise.all(paths.map(compressFile))
