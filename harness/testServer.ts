import { fork } from "node:child_process"
import { randomUUID } from "node:crypto"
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
import type { Surroundings } from "./serverProcess.ts"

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
  /** Deletes its data and starts it again with the same port. */
  beginAnew(): Promise<void>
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

interface RestoreOptions {
  /** Sets back the clock of a server in its own process. */
  readonly clockBehindMs?: number
  /**
   * A server in its own process goes on as the one before, as if its machine had returned to a
   * snapshot.
   */
  readonly keepsMemory?: boolean
}

/** `lost` is called while the server is stopped, with its last database and that of the backup. */
type Restore = (
  lost?: (db: Database.Database, copy: Database.Database) => unknown,
  options?: RestoreOptions,
) => Promise<void>

interface Running {
  readonly url: string
  readonly port: number
  readonly pid: number | undefined
  readonly store?: Store
  stop(): Promise<void>
}

const start: Record<
  Place,
  (options: ServerOptions, surroundings: Surroundings) => Promise<Running>
> = {
  "this process": async options => {
    const server = await startServer(options)
    return { ...server, pid: process.pid, stop: server.close }
  },
  /** Only options that can be written as JSON. */
  "own process": async (options, surroundings) => {
    const script = fileURLToPath(new URL("serverProcess.ts", import.meta.url))
    const child = fork(script, [JSON.stringify(options), JSON.stringify(surroundings)], {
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

/** Brings back the sessions that a restore has ended, as if people had signed in again on their devices. */
const signInAgain = (database: string, backup: string): void => {
  const db = new Database(database)
  db.prepare("ATTACH ? AS backup").run(backup)
  db.exec("INSERT INTO sessions SELECT * FROM backup.sessions")
  db.close()
}

export const startTestServer = async ({
  place = "this process",
  ...options
}: Omit<ServerOptions, "dataDir" | "port"> & { place?: Place } = {}): Promise<TestServer> => {
  const folder = await mkdtemp(join(tmpdir(), "morvi-server-"))
  const dataDir = join(folder, "data")
  const database = databaseIn(dataDir)
  let surroundings: Surroundings = { clockBehindMs: 0, memory: randomUUID() }
  let running: Running | null = await start[place]({ ...options, port: 0, dataDir }, surroundings)
  const { url, port } = running
  const stop = async () => {
    await running?.stop()
    running = null
  }
  const goOn = async (next = place) => {
    await stop()
    running = await start[next]({ ...options, port, dataDir }, surroundings)
  }
  const restart: TestServer["restart"] = next => {
    surroundings = { ...surroundings, memory: randomUUID() }
    return goOn(next)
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
    beginAnew: async () => {
      await stop()
      await rm(dataDir, { recursive: true, force: true })
      await restart()
    },
    database,
    backUp: async () => {
      const backup = await backUp(dataDir, join(folder, "backups"))
      return async (lost, { clockBehindMs = 0, keepsMemory = false } = {}) => {
        surroundings = { clockBehindMs, memory: keepsMemory ? surroundings.memory : randomUUID() }
        await stop()
        if (lost) {
          const both = [database, databaseIn(backup)].map(file => new Database(file))
          await lost(both[0]!, both[1]!)
          for (const db of both) db.close()
        }
        const { earlier } = await restore(backup, dataDir)
        signInAgain(database, databaseIn(backup))
        if (earlier) await rm(earlier, { recursive: true })
        await goOn()
      }
    },
    close: async () => {
      await stop()
      await rm(folder, { recursive: true, force: true })
    },
  }
}
