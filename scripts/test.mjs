// Runs all checks: format, lint, types, unit tests, build and browser tests. The last line counts the
// tests. With words as arguments, it runs only the tests whose files have one of them in their path.
import "./checkNode.mjs"
import { spawn } from "node:child_process"
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs"
import { setPriority, tmpdir } from "node:os"
import { join, resolve } from "node:path"
import { stripVTControlCharacters } from "node:util"
import { chromiumHint, findChromium, findHeadlessShell } from "./findBrowsers.mjs"

const words = process.argv.slice(2)
const reports = mkdtempSync(join(tmpdir(), "morvi-tests-"))
/** The results of each file's tests. A second run of a file replaces the first. */
const results = new Map()
/** The titles of what failed, save single tests. */
const broken = new Set()

/** Commands that run at once can't each redraw the terminal, so they write plain lines to a pipe. */
const colours = process.stdout.isTTY ? { FORCE_COLOR: "1" } : {}

/** Resolves to whether the command succeeded, and all that it has said. */
const runCommand = (title, [name, ...args], { env = {}, aside = false } = {}) =>
  new Promise(end => {
    if (!aside) console.log(`\n— ${title}`)
    const stdio = ["ignore", "pipe", "pipe"]
    const child = spawn(name, args, { stdio, env: { ...process.env, ...colours, ...env } })
    // It leaves the processor to the others, and its output is shown at its end.
    if (aside && child.pid) setPriority(child.pid, 5)
    const said = []
    const hear = data => {
      said.push(data)
      if (!aside) process.stdout.write(data)
    }
    for (const stream of [child.stdout, child.stderr]) stream.on("data", hear)
    child.on("error", error => hear(Buffer.from(String(error))))
    child.on("close", status => {
      const output = String(Buffer.concat(said))
      if (aside) console.log(`\n— ${title}\n${output}`)
      end({ isGreen: status === 0, output })
    })
  })

/** Resolves to whether the step succeeded. */
const run = async (title, command, options) => {
  const { isGreen } = await runCommand(title, command, options)
  if (!isGreen) broken.add(title)
  return isGreen
}

/** How Vitest names the file during whose tests an error was thrown that none of them caught. */
const strayErrors = /originated in "([^"]+)" test file/g

/** Resolves to the files that failed. `chosen` are files, or words in their paths. */
const runTests = async (title, config, { chosen = words, ...options } = {}) => {
  const report = join(reports, `${config}.json`)
  rmSync(report, { force: true })
  const reporters = ["--reporter=default", "--reporter=json", `--outputFile=${report}`]
  const args = [...reporters, ...chosen, ...(chosen.length ? ["--passWithNoTests"] : [])]
  const command = ["npx", "vitest", "run", "--config", config, ...args]
  const { isGreen, output } = await runCommand(title, command, options)
  const files = existsSync(report) ? JSON.parse(readFileSync(report, "utf8")).testResults : []
  for (const file of files) results.set(file.name, file)
  const strays = [...stripVTControlCharacters(output).matchAll(strayErrors)].map(([, path]) =>
    resolve(path),
  )
  const failed = files.filter(({ status }) => status === "failed").map(({ name }) => name)
  if (!isGreen) broken.add(title)
  return [...new Set([...failed, ...strays])]
}

/** A busy machine can miss a moment in a few files. If more than these fail, the build is broken. */
const mostRepeated = 10

/** Repeats the files that failed by themselves, and with new servers that have nothing from the first run. */
const runAndRepeat = async (title, config, options) => {
  const failed = await runTests(title, config, options)
  if (!failed.length || failed.length > mostRepeated) return
  const again = `${title}: once more what failed`
  await runTests(again, config, { ...options, chosen: failed })
  if (!broken.has(again)) broken.delete(title)
}

const runBrowserTests = async () => {
  const shell = findHeadlessShell()
  const chromium = findChromium()
  if (!chromium) {
    console.error(chromiumHint)
    broken.add("Browser tests")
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
if (words.length && !tests.length && !broken.size) {
  console.error(
    `\nNo test stands in a file with ${words.map(word => `«${word}»`).join(" or ")} in its path.`,
  )
  broken.add("No tests")
}

rmSync(reports, { recursive: true, force: true })
if (broken.size) console.log(`\nFailed: ${[...broken].join(", ")}`)
console.log(`\n${passed} passed, ${failed} failed${skipped ? `, ${skipped} skipped` : ""}`)
process.exit(broken.size ? 1 : 0)
