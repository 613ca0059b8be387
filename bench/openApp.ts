// Time to the first note that can be edited: on a device that has never seen the application, and on
// one that has. AGAINST names another build to compare with, which is visited in turns with this one.
import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { appDir } from "../e2e/browser.ts"
import { createAccount } from "../harness/testClient.ts"
import { startTestServer } from "../harness/testServer.ts"
import { pause } from "../src/shared/lib/pause.ts"
import { type Figure, median } from "./figure.ts"
import { seedObjects } from "./seedObjects.ts"
import { openVisitor, watchBuilds } from "./visitor.ts"

const newDevices = 5
const laterVisits = 3

const slowdowns = [
  { rate: 1, name: "" },
  { rate: 6, name: ", processor slowed six times" },
] as const

const against = process.env.AGAINST
const builds = [
  { dir: appDir, name: "" },
  ...(against ? [{ dir: against, name: `, ${against}` }] : []),
]

export const run = async (): Promise<Figure[]> => {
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
      return { name, server, account }
    }),
  )

  const times = new Map<string, number[]>()
  const visit = async (place: (typeof places)[number], rate: number, what: string) => {
    const { server, account } = place
    const visitor = await openVisitor(join(folder, "profile"), server.url, account.cookie)
    try {
      for (let count = 0; count <= laterVisits; count++) {
        const editable = watch.next("editable")
        const offline = watch.next("offline")
        const tab = await visitor.open(`${server.url}/app/#/journal`, rate)
        const name = `${count ? "repeated" : "first"} visit${what}`
        times.set(name, [...(times.get(name) ?? []), await editable])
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
    for (let device = 0; device < newDevices; device++) {
      for (const { rate, name } of slowdowns) {
        for (const place of places) await visit(place, rate, name + place.name)
      }
    }
    return [...times]
      .sort(([a], [b]) => a.localeCompare(b))
      .map(([name, list]) => ({ name, value: median(list), unit: "ms" }))
  } finally {
    for (const { server } of places) await server.close()
    watch.close()
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
