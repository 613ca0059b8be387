/**
 * Several devices write, move, delete and merge at random while everything that can break does, and
 * in the end nothing may be missing: npm run torture -- --minutes 10 --devices 5 --seed 1
 */
import { parseArgs } from "node:util"
import { tortureRound } from "./round.ts"

const { values } = parseArgs({
  options: {
    seed: { type: "string", default: String(Date.now() % 1_000_000) },
    minutes: { type: "string", default: "5" },
    devices: { type: "string", default: "3" },
    /** How long the devices write in each round. */
    seconds: { type: "string", default: "10" },
    /** The slowest way to the server, in milliseconds. */
    slow: { type: "string", default: "50" },
    /** How many of the server's accidents bring back a copy of its data. */
    restores: { type: "string", default: "0.3" },
    /** What isn't done, by the names of the functions: restore,moveIn,merge */
    without: { type: "string", default: "" },
  },
})

const end = Date.now() + Number(values.minutes) * 60_000
let seed = Number(values.seed)
let failed = 0
do {
  const start = Date.now()
  const { words, faults } = await tortureRound({
    seed,
    devices: Number(values.devices),
    seconds: Number(values.seconds),
    slowestMs: Number(values.slow),
    restores: Number(values.restores),
    without: values.without.split(","),
  })
  const took = `${((Date.now() - start) / 1000).toFixed(0)} s`
  console.log(
    `seed ${seed}: ${words} words, ${faults.length ? `${faults.length} faults` : "all well"}, ${took}`,
  )
  for (const fault of faults) console.log(`\n${fault}`)
  if (faults.length) failed++
  seed++
} while (Date.now() < end)
process.exit(failed ? 1 : 0)
