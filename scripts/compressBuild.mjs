// Compresses what the server sends.
import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { promisify } from "node:util"
import { brotliCompress, constants } from "node:zlib"

/** APP_DIR names a build elsewhere, for whoever works beside others. */
const app = process.env.APP_DIR ?? fileURLToPath(new URL("../dist/app", import.meta.url))

const compress = promisify(brotliCompress)

const compressFile = async path => {
  const content = readFileSync(join(app, path))
  const params = { [constants.BROTLI_PARAM_SIZE_HINT]: content.length }
  writeFileSync(join(app, `${path}.br`), await compress(content, { params }))
}

const paths = readdirSync(app, { recursive: true })
  .map(path => path.replaceAll("\\", "/"))
  .filter(path => /\.(?:js|css|html|svg|wasm|json|webmanifest)$/.test(path))
  // Versions of the database that nobody loads.
  .filter(path => !/mc-wa-sqlite/.test(path))
  .filter(path => path !== "version.json" && statSync(join(app, path)).size > 1000)
await Promise.all(paths.map(compressFile))
