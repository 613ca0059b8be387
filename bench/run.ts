// Runs every file beside this one that exports `run`, or those named on the command line, and prints
// their figures. Each runs in a process of its own: none slows down or ends those behind it. Words behind
// the name of a single file choose among its figures, where it can: `npm run bench neighbours "an export"`.
import { fork } from "node:child_process"
import { once } from "node:events"
import { readdirSync, readFileSync } from "node:fs"
import { availableParallelism, loadavg } from "node:os"
import { fileURLToPath } from "node:url"
import { type Figure, isWithinLimit } from "./figure.ts"

const folder = new URL(".", import.meta.url)
const given = process.argv.slice(2)
const all = readdirSync(folder)
  .filter(file => file.endsWith(".ts"))
  .filter(file => /^export const run\b/m.test(readFileSync(new URL(file, folder), "utf8")))
  .map(file => file.replace(/\.ts$/, ""))
const names = given.length ? all.filter(name => given.includes(name)) : all
const words = given.filter(name => !all.includes(name))
const unknown = () => new Error(`there is no ${words.join(", ")}`)

const shown = (value: number, unit: Figure["unit"]) =>
  `${value.toLocaleString("en", { maximumSignificantDigits: 3 })} ${unit}`

const measure = async (name: string): Promise<boolean> => {
  const { run } = (await import(new URL(`${name}.ts`, folder).href)) as {
    run: (words: readonly string[]) => Promise<readonly Figure[]> | AsyncIterable<Figure>
  }
  if (words.length && !run.length) throw unknown()
  console.log(`\n${name}`)
  let good: boolean | undefined
  for await (const figure of await run(words)) {
    good = good !== false && isWithinLimit(figure)
    const { name, value, unit, limit } = figure
    const within = isWithinLimit(figure) ? "ok" : "MISSED"
    const judged = limit === undefined ? "" : `${within}, limit ${shown(limit, unit)}`
    console.log(`  ${name.padEnd(64)} ${shown(value, unit).padStart(12)}   ${judged}`)
  }
  if (good === undefined) throw unknown()
  return good
}

const measureAll = async (): Promise<boolean> => {
  const bad: string[] = []
  const hasOtherWork = loadavg()[0]! > availableParallelism() / 4
  for (const name of names) {
    const [code] = await once(fork(fileURLToPath(import.meta.url), [name]), "exit")
    if (code !== 0) bad.push(name)
  }
  if (hasOtherWork)
    console.log("\nThe machine had other work when this began: measure again at rest.")
  console.log(bad.length ? `\nMissed or failed: ${bad.join(", ")}` : "\nAll within their limits.")
  return !bad.length
}

if (words.length && names.length !== 1) throw unknown()
const [only] = names
const good = names.length === 1 && only ? await measure(only) : await measureAll()
process.exit(good ? 0 : 1)
