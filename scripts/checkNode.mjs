// Runs before everything else. An older Node can't even read the other files, and
// would report errors in them.
import { readFileSync } from "node:fs"

const { engines } = JSON.parse(readFileSync(new URL("../package.json", import.meta.url), "utf8"))
const [major, minor] = engines.node.match(/\d+/g).map(Number)
const [ownMajor, ownMinor] = process.versions.node.split(".").map(Number)

if (ownMajor < major || (ownMajor === major && ownMinor < minor)) {
  console.error(`morvi-os needs Node ${major}.${minor} or newer; this is ${process.versions.node}.`)
  process.exit(1)
}
