// Runs the server in a process of its own, so that tests can kill it.
import { startServer } from "../server/startServer.ts"

const [options = "", clockBehindMs = "0"] = process.argv.slice(2)

const RealDate = Date
class LateDate extends RealDate {
  constructor(...values: readonly unknown[]) {
    super(...((values.length ? values : [LateDate.now()]) as [number]))
  }
  static override now = () => RealDate.now() - Number(clockBehindMs)
}
globalThis.Date = LateDate as DateConstructor

const { url, port } = await startServer(JSON.parse(options))
process.send?.({ url, port })
process.on("disconnect", () => process.exit())
