// The whole check: format and lint, types, unit tests, build, browser tests. The last line counts the tests.
import { spawnSync } from "node:child_process"
import { mkdtempSync, readFileSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { chromiumHint, findChromium } from "./findBrowsers.mjs"

const reports = mkdtempSync(join(tmpdir(), "morvi-tests-"))
const totals = { passed: 0, failed: 0, skipped: 0 }
let broken = false

const run = (title, command, env = {}) => {
  console.log(`\n— ${title}`)
  const [name, ...args] = command
  const { status } = spawnSync(name, args, { stdio: "inherit", env: { ...process.env, ...env } })
  if (status !== 0) broken = true
  return status === 0
}

const runTests = (title, config, env) => {
  const report = join(reports, `${config}.json`)
  const reporters = ["--reporter=default", "--reporter=json", `--outputFile=${report}`]
  run(title, ["npx", "vitest", "run", "--config", config, ...reporters], env)
  try {
    const result = JSON.parse(readFileSync(report, "utf8"))
    totals.passed += result.numPassedTests
    totals.failed += result.numFailedTests
    totals.skipped += result.numPendingTests + result.numTodoTests
  } catch {
    broken = true
  }
}

run("Format, lint and layers", ["npm", "run", "--silent", "lint"])
run("Types", ["npx", "tsc", "--noEmit"])
runTests("Unit tests", "vitest.config.ts")
if (run("Build", ["npm", "run", "--silent", "build"])) {
  run("First script", ["node", "scripts/checkFirstScript.mjs"])
  const chromium = findChromium()
  if (chromium) runTests("Browser tests", "vitest.e2e.config.ts", { CHROMIUM: chromium })
  else {
    console.error(chromiumHint)
    broken = true
  }
}

rmSync(reports, { recursive: true, force: true })
const skipped = totals.skipped ? `, ${totals.skipped} skipped` : ""
console.log(`\n${totals.passed} passed, ${totals.failed} failed${skipped}`)
process.exit(broken || totals.failed ? 1 : 0)
