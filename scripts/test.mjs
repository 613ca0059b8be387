// Runs all checks: format, lint, types, unit tests, build and browser tests. The last line counts the
// tests. With words as arguments, it runs only the tests whose files have one of them in their path.
import "./checkNode.mjs"
import { spawn } from "node:child_process"
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs"
import { setPriority, tmpdir } from "node:os"
import { join } from "node:path"
import { chromiumHint, findChromium } from "./findBrowsers.mjs"

const words = process.argv.slice(2)
const reports = mkdtempSync(join(tmpdir(), "morvi-tests-"))
const totals = { passed: 0, failed: 0, skipped: 0 }
let broken = false

/** Commands that run at once can't each redraw the terminal, so they write plain lines to a pipe. */
const colours = process.stdout.isTTY ? { FORCE_COLOR: "1" } : {}

/**
 * Resolves to whether the command succeeded. With `aside`, it leaves the processor to the others, and
 * its output is shown at its end.
 */
const run = (title, [name, ...args], { env = {}, aside = false } = {}) =>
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
      if (status !== 0) broken = true
      resolve(status === 0)
    })
  })

const runTests = async (title, config, options) => {
  const report = join(reports, `${config}.json`)
  const reporters = ["--reporter=default", "--reporter=json", `--outputFile=${report}`]
  const chosen = words.length ? [...words, "--passWithNoTests"] : []
  await run(title, ["npx", "vitest", "run", "--config", config, ...reporters, ...chosen], options)
  try {
    const result = JSON.parse(readFileSync(report, "utf8"))
    totals.passed += result.numPassedTests
    totals.failed += result.numFailedTests
    totals.skipped += result.numPendingTests + result.numTodoTests
  } catch {
    broken = true
  }
}

const runBrowserTests = async () => {
  const chromium = findChromium()
  const env = { CHROMIUM: chromium }
  if (chromium) return runTests("Browser tests", "vitest.e2e.config.ts", { env })
  console.error(chromiumHint)
  broken = true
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
    runTests("Unit tests", "vitest.config.ts", { aside: true }),
  ]
  const build = run("Types and build", ["npm", "run", "--silent", "build"])
  // If the browser has to be installed first, that happens meanwhile.
  findChromium()
  const isBuilt = await build
  if (isBuilt) await run("First script", ["node", "scripts/checkFirstScript.mjs"])
  // Browsers take all of the processor, and unit tests would run into their time limits beside them.
  await Promise.all(beside)
  if (isBuilt) await runBrowserTests()
}

const count = totals.passed + totals.failed + totals.skipped
if (words.length && !count && !broken) {
  console.error(
    `\nNo test stands in a file with ${words.map(word => `«${word}»`).join(" or ")} in its path.`,
  )
  broken = true
}

rmSync(reports, { recursive: true, force: true })
const skipped = totals.skipped ? `, ${totals.skipped} skipped` : ""
console.log(`\n${totals.passed} passed, ${totals.failed} failed${skipped}`)
process.exit(broken || totals.failed ? 1 : 0)
