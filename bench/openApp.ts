// Time to the first note that can be edited: on a device that has never seen the application, and on
// one that has. AGAINST names another build to compare with, which is visited in turns with this one.
import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { appDir } from "../e2e/browser.ts"
import { openSlowLine } from "../harness/slowLine.ts"
import { createAccount } from "../harness/testClient.ts"
import { startTestServer } from "../harness/testServer.ts"
import { pause } from "../src/shared/lib/pause.ts"
import { type Figure, median } from "./figure.ts"
import { seedObjects } from "./seedObjects.ts"
import { openVisitor, watchBuilds } from "./visitor.ts"

/** A busy machine gets no further than this, and then leaves figures out. */
const longestMs = 170_000
/** The first of them comes back for the later visits. */
const newDevices = 3
const laterVisits = 3
/** So many visits pass until the browser has its scripts compiled, as it has for who comes every day. */
const settlingVisits = 4

interface Condition {
  readonly name: string
  /** How many times slower the processor is. */
  readonly rate: number
  readonly isSlowLine?: boolean
}

const conditions: readonly Condition[] = [
  { rate: 1, name: "" },
  { rate: 6, name: ", processor slowed six times" },
  { rate: 1, isSlowLine: true, name: ", 10 Mbit/s with 50 ms delay" },
]

const slowLine = { bytesPerSecond: 1_250_000, delayMs: 25 }

const against = process.env.AGAINST
const builds = [
  { dir: appDir, name: "" },
  ...(against ? [{ dir: against, name: `, ${against}` }] : []),
]

export const run = async function* (): AsyncGenerator<Figure> {
  const deadline = performance.now() + longestMs
  const folder = await mkdtemp(join(tmpdir(), "morvi-bench-"))
  const watch = await watchBuilds()
  const places = await Promise.all(
    builds.map(async ({ dir, name }, index) => {
      const copy = join(folder, `app-${index}`)
      await watch.copyOf(dir, copy)
      const server = await startTestServer({ appDir: copy })
      const account = await createAccount(server, "Bench")
      seedObjects(server.store!, account, 10_000)
      await server.restart("own process")
      return { name, server, account, line: await openSlowLine(server.port, slowLine) }
    }),
  )

  /** What the next page tells, or null if the time is up before. */
  const hear = (name: "editable" | "offline"): Promise<number | null> =>
    Promise.race([
      watch.next(name),
      pause(Math.max(0, deadline - performance.now())).then(() => null),
    ])
  const times = new Map<string, number[]>()
  /** Opens the page on a new device, which may come back until `end`. */
  const visit = async (
    { name: build, server, account, line }: (typeof places)[number],
    { rate, isSlowLine, name: condition }: Condition,
    comesBack: boolean,
    end: number,
  ) => {
    const url = isSlowLine ? line.url : server.url
    const visitor = await openVisitor(join(folder, "profile"), url, account.cookie)
    try {
      for (let count = 0; count <= (comesBack ? settlingVisits + laterVisits : 0); count++) {
        const isSettling = count > 0 && count <= settlingVisits
        const name = `${count ? "repeated" : "first"} visit${condition}${build}`
        if (count && performance.now() > end) break
        const editable = hear("editable")
        const offline = hear("offline")
        const tab = await visitor.open(`${url}/app/#/journal`, isSettling ? 1 : rate)
        const time = await editable
        if (time === null) break
        if (!isSettling) times.set(name, [...(times.get(name) ?? []), time])
        if (!comesBack) break
        await offline
        // Each visit finds the browser at rest: the page works on for a moment.
        await pause(1000)
        await tab.close()
        await pause(500)
      }
    } finally {
      await visitor.close()
    }
  }

  try {
    for (const [index, condition] of conditions.entries()) {
      const start = performance.now()
      if (start > deadline) break
      const share = (deadline - start) / (conditions.length - index)
      for (let device = 0; device < newDevices; device++) {
        if (device && performance.now() > start + share) break
        for (const [turn, place] of places.entries()) {
          const end = start + (share * (turn + 1)) / places.length
          await visit(place, condition, !device, end)
        }
      }
      for (const [name, list] of times) yield { name, value: median(list), unit: "ms" }
      times.clear()
    }
    if (performance.now() > deadline)
      console.log("  The time was too short: measure again at rest.")
  } finally {
    for (const { server, line } of places) {
      line.close()
      await server.close()
    }
    watch.close()
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
