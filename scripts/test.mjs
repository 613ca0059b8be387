// Runs all checks: format, lint, types, unit tests, build and browser tests. The last line counts the
// tests. With words as arguments, it runs only the tests whose files have one of them in their path.
import "./checkNode.mjs"
import { spawn } from "node:child_process"
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs"
import { setPriority, tmpdir } from "node:os"
import { join } from "node:path"
import { chromiumHint, findChromium, findHeadlessShell } from "./findBrowsers.mjs"

const words = process.argv.slice(2)
const reports = mkdtempSync(join(tmpdir(), "morvi-tests-"))
/** The results of each file's tests. A second run of a file replaces the first. */
const results = new Map()
let broken = false

/** Commands that run at once can't each redraw the terminal, so they write plain lines to a pipe. */
const colours = process.stdout.isTTY ? { FORCE_COLOR: "1" } : {}

/**
 * Resolves to whether the command succeeded. With `aside`, it leaves the processor to the others, and
 * its output is shown at its end. A command that `mayFail` breaks nothing by itself.
 */
const run = (title, [name, ...args], { env = {}, aside = false, mayFail = false } = {}) =>
  new Promise(resolve => {
    if (!aside) console.log(`\n— ${title}`)
    const stdio = ["ignore", "pipe", "pipe"]
    const child = spawn(name, args, { stdio, env: { ...process.env, ...colours, ...env } })
    if (aside && child.pid) setPriority(child.pid, 5)
    const said = []
    const hear = data => (aside ? said.push(data) : process.stdout.write(data))
    for (const stream of [child.stdout, child.stderr]) stream.on("data", hear)
    child.on("error", error => hear(Buffer.from(String(error))))
    child.on("close", status => {
      if (aside) console.log(`\n— ${title}\n${Buffer.concat(said)}`)
      if (status !== 0 && !mayFail) broken = true
      resolve(status === 0)
    })
  })

/** Resolves to the files that failed. `chosen` are files, or words in their paths. */
const runTests = async (title, config, { chosen = words, ...options } = {}) => {
  const report = join(reports, `${config}.json`)
  rmSync(report, { force: true })
  const reporters = ["--reporter=default", "--reporter=json", `--outputFile=${report}`]
  const args = [...reporters, ...chosen, ...(chosen.length ? ["--passWithNoTests"] : [])]
  const command = ["npx", "vitest", "run", "--config", config, ...args]
  const isGreen = await run(title, command, { ...options, mayFail: true })
  const files = existsSync(report) ? JSON.parse(readFileSync(report, "utf8")).testResults : []
  for (const file of files) results.set(file.name, file)
  const failed = files.filter(({ status }) => status === "failed")
  if (!isGreen && !failed.length) broken = true
  return failed.map(({ name }) => name)
}

/** A busy machine can miss a moment in a few files, but not in more than these. */
const mostRepeated = 4

/** Repeats the files that failed by themselves, and with new servers that have nothing from the first run. */
const runAndRepeat = async (title, config, options) => {
  const failed = await runTests(title, config, options)
  if (!failed.length || failed.length > mostRepeated) return
  await runTests(`${title}: once more what failed`, config, { ...options, chosen: failed })
}

const runBrowserTests = async () => {
  const shell = findHeadlessShell()
  const chromium = findChromium()
  if (!chromium) {
    console.error(chromiumHint)
    broken = true
    return
  }
  const env = shell ? {} : { CHROMIUM: chromium }
  await runAndRepeat("Browser tests", "vitest.e2e.config.ts", { env })
}

if (words.length) {
  await runTests("Unit tests", "vitest.config.ts")
  const isChosen = file => file.endsWith(".test.ts") && words.some(word => file.includes(word))
  if (readdirSync("e2e").some(file => isChosen(`e2e/${file}`))) {
    if (await run("Build", ["node", "scripts/buildIfNeeded.mjs"])) await runBrowserTests()
  }
} else {
  const beside = [
    run("Format, lint and layers", ["npm", "run", "--silent", "lint"], { aside: true }),
    runAndRepeat("Unit tests", "vitest.config.ts", { aside: true }),
  ]
  const build = run("Types and build", ["npm", "run", "--silent", "build"])
  // If browsers have to be installed first, that happens meanwhile.
  findHeadlessShell()
  const isBuilt = await build
  if (isBuilt) await run("First script", ["node", "scripts/checkFirstScript.mjs"])
  // Browsers take all of the processor, and unit tests would run into their time limits beside them.
  await Promise.all(beside)
  if (isBuilt) await runBrowserTests()
}

const tests = [...results.values()].flatMap(({ assertionResults }) => assertionResults)
const passed = tests.filter(({ status }) => status === "passed").length
const failed = tests.filter(({ status }) => status === "failed").length
const skipped = tests.length - passed - failed
// A file fails without a test if it can't be loaded.
if ([...results.values()].some(({ status }) => status === "failed")) broken = true
if (words.length && !tests.length && !broken) {
  console.error(
    `\nNo test stands in a file with ${words.map(word => `«${word}»`).join(" or ")} in its path.`,
  )
  broken = true
}

rmSync(reports, { recursive: true, force: true })
console.log(`\n${passed} passed, ${failed} failed${skipped ? `, ${skipped} skipped` : ""}`)
process.exit(broken ? 1 : 0)
