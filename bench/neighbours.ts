// What others notice while one account asks for as much as it can.
import { fork, spawn } from "node:child_process"
import { randomUUID } from "node:crypto"
import { once } from "node:events"
import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import Database from "better-sqlite3"
import { pause } from "#shared/lib/pause.ts"
import {
  type Account,
  line,
  openWriter,
  post,
  textNode,
  upload,
} from "../harness/burdenRequests.ts"
import { burdens } from "../harness/burdens.ts"
import { folderOf } from "../harness/importPackages.ts"
import { memoryOf } from "../harness/processes.ts"
import { importPackage } from "../harness/strangerBurdens.ts"
import type { TestServer } from "../harness/testServer.ts"
import { databaseIn } from "../server/store/dataFolder.ts"
import { elapsed, type Figure } from "./figure.ts"

type BuiltServer = Pick<TestServer, "url" | "port" | "pid" | "database" | "close"> & {
  /** Ends the server without warning, and starts it again with its data. */
  readonly crash: () => Promise<BuiltServer>
}

/** What Node takes on a machine with 1 GB. On a larger one it lets more lie before it tidies up. */
const heapOfSmallMachine = "--max-old-space-size=512"

/** The built server, as people run it: from its sources, each import would first wait for a compiler. */
const startBuiltServer = async (dataDir: string): Promise<BuiltServer> => {
  const script = fileURLToPath(new URL("../dist/server/main.js", import.meta.url))
  const child = spawn(process.execPath, [heapOfSmallMachine, script], {
    env: { ...process.env, PORT: "0", DATA_DIR: dataDir },
    stdio: ["ignore", "pipe", "inherit"],
  })
  const ended = once(child, "exit")
  const [greeting] = (await once(child.stdout, "data")) as [Buffer]
  const url = /http:\/\/[^/]+/.exec(greeting.toString())![0]
  const kill = async () => {
    child.kill("SIGKILL")
    await ended
  }
  return {
    url,
    port: Number(new URL(url).port),
    pid: child.pid,
    database: databaseIn(dataDir),
    crash: async () => {
      await kill()
      return startBuiltServer(dataDir)
    },
    close: async () => {
      await kill()
      await rm(dataDir, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

/** Somebody else writes, looks for it, opens the page, and asks for what the sync client asks for. */
const watchNeighbour = (server: BuiltServer, account: Account) => {
  const { cookie } = account
  let longest = 0
  let memory = 0
  let goesOn = true
  const repeat = async (work: () => Promise<unknown>) => {
    while (goesOn) {
      // The server ends idle connections, perhaps in the moment in which one is used again.
      longest = Math.max(longest, await elapsed(() => work().catch(work)))
      await pause(50)
    }
  }
  const watchMemory = async () => {
    while (goesOn) {
      memory = Math.max(memory, await memoryOf(server.pid!))
      await pause(100)
    }
  }
  const ended = Promise.all([
    watchMemory(),
    repeat(() => upload(server, account, [line(account, [textNode("my own line")])])),
    repeat(() => post(server, account, "/api/read/search", { query: "own line", limit: 24 })),
    repeat(async () => {
      await (await fetch(`${server.url}/app/logo.png`)).arrayBuffer()
    }),
    repeat(async () => {
      const token = await fetch(`${server.url}/api/auth/powersync/token`, { headers: { cookie } })
      await token.arrayBuffer()
    }),
  ])
  return async () => {
    goesOn = false
    await ended
    return { longest, memory }
  }
}

const bear = async (name: string, { url, port }: BuiltServer): Promise<void> => {
  const script = fileURLToPath(new URL("../harness/burdenProcess.ts", import.meta.url))
  const options = { execArgv: ["--import", "tsx"] }
  const [code] = await once(fork(script, [name, JSON.stringify({ url, port })], options), "exit")
  if (code !== 0) throw new Error(`"${name}" failed`)
}

const statusOf = (server: BuiltServer, table: string, { id }: Account): unknown => {
  const db = new Database(server.database, { readonly: true })
  try {
    const sql = `SELECT status FROM ${table} WHERE user_id = ? ORDER BY created_at DESC`
    return db.prepare<[string]>(sql).pluck().get(id)
  } finally {
    db.close()
  }
}

/** The time until somebody has one note imported, and then all notes exported. */
const moveOneNote = async (server: BuiltServer, account: Account) => {
  const isDone = async (table: string) => {
    while (statusOf(server, table, account) !== "done") await pause(50)
  }
  const content = await folderOf("obsidian", { "One.md": "a line" })
  const importing = await elapsed(async () => {
    const id = await importPackage(server, account, "obsidian", content)
    await post(server, account, `/api/imports/${id}/confirm`, {})
    await isDone("import_jobs")
  })
  const exporting = await elapsed(async () => {
    await post(server, account, "/api/exports", {})
    await isDone("export_jobs")
  })
  return { importing, exporting }
}

/** Imports and exports go on when their account has left. What they take belongs to the burden that began them. */
const waitForWork = async (server: BuiltServer): Promise<void> => {
  const db = new Database(server.database, { readonly: true })
  try {
    const working = db.prepare(
      `SELECT 1 FROM export_jobs WHERE status IN ('queued', 'running')
       UNION ALL SELECT 1 FROM import_jobs WHERE status IN ('checking', 'importing')`,
    )
    while (working.get()) await pause(500)
  } finally {
    db.close()
  }
}

/** What somebody else notices of one burden. */
const measureBurden = async (server: BuiltServer, name: string): Promise<Figure[]> => {
  // With the lines of all burdens, the neighbour's own searches would soon take longer than others' work.
  const neighbour = await openWriter(server, `Neighbour beside ${name}`.slice(0, 80))
  // An account may export its notes once a week.
  const mover = await openWriter(server, `Mover beside ${name}`.slice(0, 80))
  const stop = watchNeighbour(server, neighbour)
  const bearing = elapsed(() => bear(name, server))
  // The burden's process has to start first.
  const moving = pause(2000).then(() => moveOneNote(server, mover))
  const [ms, { importing, exporting }] = await Promise.all([bearing, moving])
  await waitForWork(server)
  const { longest, memory } = await stop()
  return [
    { name, value: ms, unit: "ms" },
    { name: "  others wait at most", value: longest, unit: "ms", limit: 250 },
    { name: "  an import of one note", value: importing, unit: "ms", limit: 5000 },
    { name: "  an export of one note", value: exporting, unit: "ms", limit: 5000 },
    { name: "  memory of the server", value: memory, unit: "MB", limit: 1000 },
  ]
}

/** What is left of a burden mustn't hold up the next server either. */
const measureRestart = async (server: BuiltServer): Promise<Figure[]> => {
  const neighbour = await openWriter(server, `Neighbour after a restart ${randomUUID()}`)
  const stop = watchNeighbour(server, neighbour)
  await pause(3000)
  const { longest } = await stop()
  return [{ name: "  the same after a restart", value: longest, unit: "ms", limit: 250 }]
}

/** `words`: parts of the names of the wanted burdens. Without any, all are measured. */
export const run = async function* (words: readonly string[]): AsyncGenerator<Figure> {
  const isWanted = (name: string) => words.length === 0 || words.some(word => name.includes(word))
  let server = await startBuiltServer(await mkdtemp(join(tmpdir(), "morvi-neighbours-")))
  try {
    for (const name of Object.keys(burdens).filter(isWanted)) {
      yield* await measureBurden(server, name)
      server = await server.crash()
      yield* await measureRestart(server)
    }
  } finally {
    await server.close()
  }
}
