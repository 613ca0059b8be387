// Runs every file beside this one that exports `run`, or those named on the command line, and
// prints their figures.
import { readdirSync } from "node:fs"
import { type Figure, isWithinLimit } from "./figure.ts"

const folder = new URL(".", import.meta.url)
const wanted = process.argv.slice(2)
const files = readdirSync(folder)
  .filter(file => file.endsWith(".ts") && file !== "run.ts")
  .filter(file => !wanted.length || wanted.includes(file.replace(/\.ts$/, "")))

const shown = (value: number, unit: Figure["unit"]) =>
  `${value.toLocaleString("en", { maximumSignificantDigits: 3 })} ${unit}`

let good = true
for (const file of files) {
  const { run } = (await import(new URL(file, folder).href)) as {
    run?: () => Promise<readonly Figure[]>
  }
  if (!run) continue
  console.log(`\n${file.replace(/\.ts$/, "")}`)
  for (const figure of await run()) {
    const { name, value, unit, limit } = figure
    const within = isWithinLimit(figure)
    good &&= within
    const judged =
      limit === undefined ? "" : `${within ? "ok" : "MISSED"}, limit ${shown(limit, unit)}`
    console.log(`  ${name.padEnd(64)} ${shown(value, unit).padStart(12)}   ${judged}`)
  }
}
process.exit(good ? 0 : 1)
