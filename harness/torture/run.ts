/**
 * The torture test: several devices write, move, delete and merge at random while everything fails
 * that can fail, and nothing may be lost. npm run torture -- --minutes 10 --devices 5 --seed 1
 */
import { parseArgs } from "node:util"
import { tortureRound } from "./round.ts"

const { values } = parseArgs({
  options: {
    seed: { type: "string", default: String(Date.now() % 1_000_000) },
    minutes: { type: "string", default: "5" },
    devices: { type: "string", default: "3" },
    /** The seconds for which the devices write in each round. */
    seconds: { type: "string", default: "10" },
    /** The longest delay to the server in milliseconds. */
    slow: { type: "string", default: "50" },
    /** The share of the server's failures after which it comes back with older data. */
    restores: { type: "string", default: "0.3" },
    /** Actions to leave out, by the names of their functions: restore,moveIn,merge */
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
