// Compresses what the server sends.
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

/** APP_DIR names a build elsewhere, for whoever works beside others. */
const app = process.env.APP_DIR ?? fileURLToPath(new URL("../dist/app", import.meta.url))

const compress = promisify(brotliCompress)

/** By their content: most files are the same in the next build, and take half of its time. */
const compressed = fileURLToPath(new URL("../node_modules/.cache/compressed", import.meta.url))
mkdirSync(compressed, { recursive: true })

const compressFile = async path => {
  const content = readFileSync(join(app, path))
  const known = join(compressed, createHash("sha256").update(content).digest("hex"))
  if (existsSync(known)) return copyFileSync(known, join(app, `${path}.br`))
  const params = { [constants.BROTLI_PARAM_SIZE_HINT]: content.length }
  const result = await compress(content, { params })
  writeFileSync(join(app, `${path}.br`), result)
  // A build that is stopped while it writes must not leave half a file behind.
  const part = `${known}.${process.pid}`
  writeFileSync(part, result)
  renameSync(part, known)
}

const paths = readdirSync(app, { recursive: true })
  .map(path => path.replaceAll("\\", "/"))
  .filter(path => /\.(?:js|css|html|svg|wasm|json|webmanifest)$/.test(path))
  // Versions of the database that nobody loads.
  .filter(path => !/mc-wa-sqlite/.test(path))
  .filter(path => path !== "version.json" && statSync(join(app, path)).size > 1000)
await Promise.all(paths.map(compressFile))
