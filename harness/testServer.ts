import { fork } from "node:child_process"
import { once } from "node:events"
import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import Database from "better-sqlite3"
import { type ServerOptions, startServer } from "../server/startServer.ts"
import { backUp, restore } from "../server/store/backups.ts"
import { databaseIn } from "../server/store/dataFolder.ts"
import type { Store } from "../server/store/openStore.ts"

/** The real server on a free port, with a data folder that is deleted after the test. */
export interface TestServer {
  readonly url: string
  readonly port: number
  /** The process in which it runs. */
  readonly pid: number | undefined
  /** Null while the server runs in a process of its own. */
  readonly store: Store | null
  /**
   * Stops the server and keeps its data. If it has a process of its own, that is killed without
   * warning.
   */
  stop(): Promise<void>
  /** Starts it again with the same port and data. */
  restart(place?: Place): Promise<void>
  /**
   * Backs up the running server. Returns a function that restores this backup and starts the server
   * again.
   */
  backUp(): Promise<Restore>
  readonly database: string
  /** Stops the server and deletes its data. */
  close(): Promise<void>
}

type Place = "this process" | "own process"

/**
 * `lost` is called while the server is stopped, with its last database and that of the backup.
 * `clockBehindMs` sets back the clock of a server in its own process.
 */
type Restore = (
  lost?: (db: Database.Database, copy: Database.Database) => unknown,
  clockBehindMs?: number,
) => Promise<void>

interface Running {
  readonly url: string
  readonly port: number
  readonly pid: number | undefined
  readonly store?: Store
  stop(): Promise<void>
}

const start: Record<Place, (options: ServerOptions, clockBehindMs: number) => Promise<Running>> = {
  "this process": async options => {
    const server = await startServer(options)
    return { ...server, pid: process.pid, stop: server.close }
  },
  /** Only options that can be written as JSON. */
  "own process": async (options, clockBehindMs) => {
    const script = fileURLToPath(new URL("serverProcess.ts", import.meta.url))
    const child = fork(script, [JSON.stringify(options), String(clockBehindMs)], {
      execArgv: ["--import", "tsx"],
    })
    const [answer] = (await once(child, "message")) as [{ url: string; port: number }]
    const stop = async () => {
      const ended = once(child, "exit")
      child.kill("SIGKILL")
      await ended
    }
    return { ...answer, pid: child.pid, stop }
  },
}

export const startTestServer = async ({
  place = "this process",
  ...options
}: Omit<ServerOptions, "dataDir" | "port"> & { place?: Place } = {}): Promise<TestServer> => {
  const folder = await mkdtemp(join(tmpdir(), "morvi-server-"))
  const dataDir = join(folder, "data")
  const database = databaseIn(dataDir)
  let behindMs = 0
  let running: Running | null = await start[place]({ ...options, port: 0, dataDir }, 0)
  const { url, port } = running
  const stop = async () => {
    await running?.stop()
    running = null
  }
  const restart: TestServer["restart"] = async (next = place) => {
    await stop()
    running = await start[next]({ ...options, port, dataDir }, behindMs)
  }
  return {
    url,
    port,
    get pid() {
      return running?.pid
    },
    get store() {
      return running?.store ?? null
    },
    stop,
    restart,
    database,
    backUp: async () => {
      const backup = await backUp(dataDir, join(folder, "backups"))
      return async (lost, clockBehindMs = 0) => {
        behindMs = clockBehindMs
        await stop()
        if (lost) {
          const both = [database, databaseIn(backup)].map(file => new Database(file))
          await lost(both[0]!, both[1]!)
          for (const db of both) db.close()
        }
        const earlier = await restore(backup, dataDir)
        if (earlier) await rm(earlier, { recursive: true })
        await restart()
      }
    },
    close: async () => {
      await stop()
      await rm(folder, { recursive: true, force: true })
    },
  }
}
