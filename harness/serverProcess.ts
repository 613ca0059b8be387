// Runs the server in a process of its own, so that tests can kill it.
import crypto, { createHash } from "node:crypto"
import { syncBuiltinESMExports } from "node:module"
import { startServer } from "../server/startServer.ts"

export interface Surroundings {
  readonly clockBehindMs: number
  /**
   * The source of the random numbers with which the server starts. To devices, a server with the
   * same ones is the same process, as after a machine has returned to a snapshot with its memory.
   */
  readonly memory: string
}

const [options = "", surroundings = ""] = process.argv.slice(2)
const { clockBehindMs, memory } = JSON.parse(surroundings) as Surroundings

const RealDate = Date
class LateDate extends RealDate {
  constructor(...values: readonly unknown[]) {
    super(...((values.length ? values : [LateDate.now()]) as [number]))
  }
  static override now = () => RealDate.now() - clockBehindMs
}
globalThis.Date = LateDate as DateConstructor

const { randomBytes } = crypto
const setRandomBytes = (make: (size: number) => Buffer) => {
  crypto.randomBytes = make as typeof randomBytes
  syncBuiltinESMExports()
}
let asked = 0
setRandomBytes(size =>
  createHash("sha512").update(`${memory} ${asked++}`).digest().subarray(0, size),
)
const { url, port } = await startServer(JSON.parse(options))
setRandomBytes(randomBytes)
process.send?.({ url, port })
process.on("disconnect", () => process.exit())
