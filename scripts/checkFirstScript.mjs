// Says how much script a page loads before it can draw a note, and fails if that is too much. `npm run
// bench` measures how long people wait for the note.
import { existsSync, readFileSync, statSync } from "node:fs"
import { fileURLToPath } from "node:url"

const limitKb = 500

/** Packages that must load later, by the beginning of their names. */
const laterPackages = [
  "@excalidraw/",
  "@zip.js/",
  "d3",
  "emojibase",
  "frimousse",
  "highlight.js",
  "katex",
  "lowlight",
  "markmap",
  "mermaid",
  "node-tikzjax",
  "three",
]

const dist = fileURLToPath(new URL("../dist", import.meta.url))
const { files, parts } = JSON.parse(readFileSync(`${dist}/firstScript.json`, "utf8"))

const kb = bytes => Math.round(bytes / 1000)
/** The smallest files aren't compressed. */
const sent = file => (existsSync(`${dist}/app/${file}.br`) ? `${file}.br` : file)
const total = files.reduce((sum, file) => sum + statSync(`${dist}/app/${sent(file)}`).size, 0)
console.log(`${kb(total)} kB of ${limitKb} kB, compressed`)

const isTooLarge = kb(total) > limitKb
if (isTooLarge) {
  console.error("The first script is too large. Its largest parts:")
  const whole = Object.values(parts).reduce((sum, size) => sum + size)
  const largest = Object.entries(parts).sort(([, a], [, b]) => b - a)
  for (const [owner, size] of largest.slice(0, 15)) {
    console.error(`  ${Math.round((100 * size) / whole)} % ${owner}`)
  }
}

const tooEarly = Object.keys(parts).filter(owner =>
  laterPackages.some(name => owner.startsWith(name)),
)
for (const name of tooEarly) {
  console.error(`${name} has to load later: import() it where it is first needed`)
}

process.exit(isTooLarge || tooEarly.length ? 1 : 0)
